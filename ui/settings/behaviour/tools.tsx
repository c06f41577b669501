/*
 * Sets how the tool catalog is sent to the model and when long tool results go to disk. Those
 * choices are bound to settings through `useSetting`. The browser section stores nothing and only
 * leads to the panel where that mode is armed.
 */
import { Link, Select, SettingRow, SettingsSection } from '#ui/kit';
import { useUiStore } from '#ui/state';
import { NumberRow, type NumberRule, SettingsPage, SwitchRow, useSetting } from '../controls';

const SURFACES = [
  { value: 'full', label: 'full — every tool, every turn' },
  { value: 'lazy', label: 'lazy — core set + tool_search unlocks' },
] as const;

/**
 * An empty entry counts as 0, which means off. Other figures are rounded, so 12.6 becomes 13,
 * while a negative one such as -5 yields undefined instead of a number to store.
 */
const unlessNegative: NumberRule = (typed) => ((typed ?? 0) < 0 ? undefined : Math.round(typed ?? 0));

export function ToolSettings() {
  const [surface, setSurface] = useSetting('toolSurface');
  // The switch and the threshold are separate settings. Switching spilling off keeps the byte
  // figure for when it is switched on again.
  const [spills, setSpills] = useSetting('toolResultSpill');
  // Uses `NumberRow` directly, as the figure is stored in the unit shown. Unlike `NumberSetting`,
  // this passes no `resetTo`.
  const [spillBytes, setSpillBytes] = useSetting('toolResultSpillBytes');
  return (
    <SettingsPage
      title="Tools"
      description="How the model sees the tool catalog, and when a long tool result is spilled to disk instead of stuffed into the next round."
    >
      <SettingsSection title="Tool surface">
        <SettingRow
          stacked
          label="Catalog sent each turn"
          hint="Era default is full. Lazy sends the small always-on CORE set plus tool_search; the model unlocks more tools as it needs them."
        >
          <Select options={SURFACES} value={surface} onChange={setSurface} />
        </SettingRow>
      </SettingsSection>
      <SettingsSection title="Result spill">
        <SwitchRow
          label="Spill long tool results"
          hint={
            spills
              ? 'On — results over the byte cap become a head/tail preview + ref.'
              : 'Off — the full result stays in the next model round.'
          }
          checked={spills}
          onChange={setSpills}
        />
        <NumberRow
          label="Spill threshold"
          unit="bytes (0 = off)"
          value={spillBytes}
          rule={unlessNegative}
          onCommit={setSpillBytes}
        />
      </SettingsSection>
      <SettingsSection bare title="Browser Developer Mode">
        <p className="hint">
          Armed from the Browser panel, not here. No second toggle.{' '}
          <Link size="sm" onClick={openBrowserPanel}>
            Open Browser panel
          </Link>
        </p>
      </SettingsSection>
    </SettingsPage>
  );
}

/**
 * Runs from a click and not during render, so it takes the actions from `getState` instead of
 * through a hook.
 */
function openBrowserPanel(): void {
  const { closeSettings, setActiveTool } = useUiStore.getState();
  // Settings are closed as well as the tool being chosen, since the link leads out of this dialog.
  closeSettings();
  setActiveTool('browser');
}
