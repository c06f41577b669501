/*
 * Lets the user pick light or dark mode and one of the colour presets. Each choice is bound to its
 * own setting through `useSetting`, so the page holds no state of its own and the two can change
 * independently. The cards are built from `THEME_PRESETS`, so a preset added there appears here
 * without further work.
 */
import { Badge, ChoiceCard, Segmented, SettingsSection, THEME_PRESETS } from '#ui/kit';
import { SettingsPage, useSetting } from '../controls';
import styles from './behaviour.module.css';

const MODES = [
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
] as const;

export function AppearanceSettings() {
  // Any stored value other than 'dark' is shown as light, because the control has just these two
  // segments.
  const [mode, setMode] = useSetting('themeMode');
  // Clicking the preset that is already active writes nothing. A stored id that matches no preset
  // leaves every card unselected.
  const [presetId, setPresetId] = useSetting('themePreset');
  return (
    <SettingsPage
      title="Appearance"
      description="Color presets affect interface tokens only. Layout and accessibility structure remain unchanged."
    >
      <SettingsSection bare title="Mode">
        <div className="inline">
          <Segmented label="Mode" options={MODES} value={mode === 'dark' ? 'dark' : 'light'} onChange={setMode} />
        </div>
      </SettingsSection>
      <div className={styles.pairs}>
        {THEME_PRESETS.map(({ id, name, source, swatch }) => (
          <ChoiceCard
            key={id}
            label={
              <>
                {name} {id === presetId && <Badge tone="accent">Active</Badge>}
              </>
            }
            description={source}
            selected={id === presetId}
            onSelect={() => id !== presetId && setPresetId(id)}
          >
            <span className={styles.swatches} aria-hidden>
              {swatch.map((colour) => (
                <span key={colour} title={colour} style={{ background: colour }} />
              ))}
            </span>
          </ChoiceCard>
        ))}
      </div>
    </SettingsPage>
  );
}
