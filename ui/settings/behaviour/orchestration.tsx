/*
 * Shows the switch for orchestration, the ceilings on a run and the choice of an advisor model.
 * The ceilings are `NumberSetting` rows that each read and write their own setting, while
 * `AdvisorSelect` combines its setting with the list in the model store. The switch dims the other
 * two sections and does not alter what is stored in them.
 */
import { useEffect } from 'react';
import { classes, Select, SettingsSection } from '#ui/kit';
import { useModelStore } from '#ui/state';
import { SettingsPage, SwitchRow, useSetting, wholeNumber } from '../controls';
import styles from './behaviour.module.css';
import { MINUTE_MS, NumberSetting } from './number-setting';

/**
 * Built once at module level, since nothing in it depends on the settings. The {' '} pieces
 * preserve spaces next to line breaks, which JSX would strip.
 */
const INTRODUCTION = (
  <>
    A light local orchestration layer: sub-agents get their own <code>identity</code> with approve/refuse tool grants,
    every run is metered against a <code>budget</code> with receipts, and the model can compose strategies —{' '}
    <code>fan-out + judge</code>, <code>generator + critic</code>, <code>advisor escalation</code>. Orchestration is an
    extension beyond the model generation that Oskavel was first built for, and ships <strong>off by default</strong>.
    When off, no orchestration tools reach the model and <code>/fanout</code>, <code>/critique</code>,{' '}
    <code>/outcome</code> are refused. Manage live agents in the right-panel Agents pill.
  </>
);

/**
 * Wall-clock per run is kept in milliseconds and shown in minutes, so 10 on the page is 600,000 in
 * the settings. The rest have no `scale` and are stored as typed. Only the token budget has a rule
 * that starts from 0, because 0 means off there.
 */
export function OrchestrationSettings() {
  const [enabled, setEnabled] = useSetting('orchestrationEnabled');
  // One class string serves both sections, so they dim together. While orchestration is on, the
  // condition is false and no dimming class is added.
  const dimmed = classes(!enabled && styles.dimmed);
  return (
    <SettingsPage title="Orchestration" description={INTRODUCTION}>
      <SettingsSection>
        <SwitchRow
          label="Enable orchestration"
          hint={
            enabled
              ? 'On — strategy tools, slash commands, and per-agent identities are active.'
              : 'Off — no orchestration tools reach the model; slash commands are refused.'
          }
          checked={enabled}
          onChange={setEnabled}
        />
      </SettingsSection>
      <SettingsSection
        title="Ceilings (bound every strategy run, enforced outside the model)"
        description={
          <>
            The spend of <code>multi_agent_run</code> is recorded, but these ceilings do not stop it.
          </>
        }
        className={dimmed}
      >
        <NumberSetting
          setting="orchMaxTokensPerRun"
          label="Token budget per run"
          unit="tokens (0 = off)"
          rule={wholeNumber(0)}
          hint="Hard stop: an orchestrated run (all its sub-agents combined) aborts once estimated tokens cross this. Breach is reported honestly with a partial-spend receipt. 0 = unbounded (not recommended)."
        />
        <NumberSetting
          setting="orchMaxWallclockMs"
          label="Max wall-clock per run"
          unit="minutes"
          scale={MINUTE_MS}
          rule={wholeNumber(1)}
          hint="Hard stop: an orchestrated run aborts once this much active time has elapsed."
        />
        <NumberSetting
          setting="orchMaxCandidates"
          label="Max fan-out candidates"
          unit="candidates"
          rule={wholeNumber(1)}
          hint="Ceiling on N for fan-out + judge. A composite strategy multiplies token volume by the number of candidates, so this caps the multiplier."
        />
        <NumberSetting
          setting="orchMaxDepth"
          label="Max fork-tree depth"
          unit="levels"
          rule={wholeNumber(1)}
          hint="How deep sub-agents may nest sub-agents. Bounds internal agent-to-agent fan-out; the default 2 allows a strategy to run its candidates but not unbounded recursion."
        />
      </SettingsSection>
      <SettingsSection
        bare
        title="Advisor model"
        description={
          <>
            The smarter model a stuck sub-agent escalates one bounded question to (advisor pattern). Leave unset to
            disable the <code>agent_advisor</code> tool. Point it at a frontier model even when your generators are
            local — that is the provider substrate working for you.
          </>
        }
        className={dimmed}
      >
        <AdvisorSelect />
      </SettingsSection>
    </SettingsPage>
  );
}

/**
 * Kept as its own component so that a change in the model list redraws the select and not the
 * whole page, and so that loading starts only when the select is mounted.
 */
function AdvisorSelect() {
  const [advisor, setAdvisor] = useSetting('orchAdvisorModel');
  const models = useModelStore((state) => state.models);
  const hasNoModels = models.length === 0;

  // The flag is the dependency, so the effect runs on mount and when the list turns empty or
  // filled, not whenever the store replaces the array.
  useEffect(() => {
    if (!hasNoModels) return;
    // Taken from `getState` because the effect only calls the action. Subscribing to it would add
    // a dependency for nothing.
    const { loadModels } = useModelStore.getState();
    // A failed load is logged here, as nothing awaits the promise and it would otherwise be an
    // unhandled rejection. The select stays usable with the choices it already has.
    loadModels().catch((error) => console.error('[settings] The models could not be loaded:', error));
  }, [hasNoModels]);

  // The list is rebuilt on each render, so the `push` below changes a fresh array and never the
  // store's own.
  const options = [
    { value: '', label: '— none (advisor disabled) —' },
    ...models.map(({ id, name }) => ({ value: id, label: name })),
  ];
  // An advisor that has left the list is still in use.
  if (!options.some(({ value }) => value === advisor)) options.push({ value: advisor, label: advisor });
  // Before the models arrive, a stored advisor is shown by its id, through the option added above.
  // Once the list contains it, the same value appears under the model's name.
  return <Select aria-label="Advisor model" options={options} value={advisor} onChange={setAdvisor} />;
}
