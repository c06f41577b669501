/*
 * Chooses how far tool calls are checked before they run, how much the checks may intervene, and
 * which model extracts goals. The mode cards write the mode, and the mode in turn decides whether
 * the budgets look active. The budgets are `NumberSetting` rows with their own settings, so
 * changing the mode does not reset them. The extraction model is free text and is not checked
 * against a list.
 */
import { ChoiceCard, classes, SettingsSection, StatusDot, TextField } from '#ui/kit';
import { SettingsPage, useSetting, wholeNumber } from '../controls';
import styles from './behaviour.module.css';
import { NumberSetting } from './number-setting';

/**
 * Shown as the page's description in every mode. It is a constant because it depends on no
 * setting.
 */
const INTRODUCTION = (
  <>
    Before a tool call runs, the world model checks it against what actually exists in the workspace — the file being
    patched exists, the patch still lines up, the path is real. A call that can't succeed comes back with the reason
    instead of failing blindly, mechanical mistakes get fixed without a model round trip, and in <code>full</code> mode
    the turn keeps working until the goals of the request are met. It is on by default; set it to <code>off</code> to
    dispatch tool calls with no checks.
  </>
);

/**
 * Ordered from no checks to the most, each level from 'repair' on including the one before it.
 * `value` is the stored setting, so renaming one would leave existing settings matching no card.
 */
const MODE_OPTIONS = [
  { value: 'off', label: 'Off', blurb: 'Tool calls dispatch exactly as they did before this feature. No checks.' },
  {
    value: 'verify',
    label: 'Verify',
    blurb:
      'Check each tool call against the workspace first; return a structured explanation instead of running a doomed one.',
  },
  {
    value: 'repair',
    label: 'Repair',
    blurb:
      'Verify, plus fix mechanical mistakes (a wrong path, a whitespace-only patch mismatch) without spending a model turn.',
  },
  {
    value: 'full',
    label: 'Full',
    blurb:
      'Repair, plus extract the goals of a coding request and keep working until they are met or a ceiling is hit.',
  },
] as const;

export function WorldModelSettings() {
  // The dot and the card's selection both come from comparing with this value, so they cannot
  // disagree. Choosing the current mode again simply stores the same value.
  const [mode, setMode] = useSetting('workspaceWorldModel');
  // The text is trimmed before it is stored. Spaces around a model id are dropped, and an entry of
  // spaces alone counts as blank, which means the conversation's model is used.
  const [extractionModel, setExtractionModel] = useSetting('worldModelExtractionModel');
  // Says whether the mode includes the repair tier. 'off' and 'verify' dim the budgets, 'repair'
  // and 'full' do not. A further mode that repairs must be added here, or its budgets would look
  // inactive. Dimming is only a class: the stored budgets stay as they are.
  const repairs = mode === 'repair' || mode === 'full';
  return (
    <SettingsPage title="World model" description={INTRODUCTION}>
      <SettingsSection bare title="Mode">
        {MODE_OPTIONS.map(({ value, label, blurb }) => (
          <ChoiceCard
            key={value}
            density="compact"
            label={
              <>
                <StatusDot tone={value === mode ? 'accent' : 'muted'} hollow={value !== mode} /> {label}
              </>
            }
            description={blurb}
            selected={value === mode}
            onSelect={() => setMode(value)}
          />
        ))}
      </SettingsSection>
      <SettingsSection title="Budgets" className={classes(!repairs && styles.dimmed)}>
        <NumberSetting
          setting="worldModelRepairBudget"
          label="Interventions per turn"
          unit="interventions (0 = no repair)"
          rule={wholeNumber(0)}
          hint="How many times per turn the world model may step in (a verdict returned, a repair applied, a batch rejected) before it stands aside for the rest of the turn so a stuck model can still finish. 0 turns the repair tier off."
        />
        <NumberSetting
          setting="worldModelFollowThroughRounds"
          label="Follow-through rounds"
          unit="rounds (0 = off)"
          rule={wholeNumber(0)}
          hint="Full mode only: after the model says it is done, how many extra rounds it may be asked to keep going while extracted goals are still unmet. 0 disables follow-through. The normal per-turn round cap still applies."
        />
      </SettingsSection>
      <SettingsSection bare title="Goal extraction model">
        <TextField
          mono
          aria-label="Goal extraction model"
          placeholder="(use the conversation's model)"
          hint="Full mode makes one small structured call at the start of a coding turn to extract its goals. Leave blank to reuse the conversation's model, or name a cheaper model id to keep the extraction lightweight."
          value={extractionModel}
          onChange={(text) => setExtractionModel(text.trim())}
        />
      </SettingsSection>
    </SettingsPage>
  );
}
