/*
 * Edits the length up to which a fork seed stays inline, and keeps what is typed within fixed
 * bounds.
 */
import { DEFAULT_APP_SETTINGS } from '#bridge';
import { SettingsSection } from '#ui/kit';
import { NumberRow, SettingsPage, useSetting } from '../controls';

const MIN_CHARACTERS = 1000;
const MAX_CHARACTERS = 100_000;

export function SeedBudgetSettings() {
  // An empty or zero entry falls back to the default before clamping. Typing 500 gives 1000,
  // 250,000 gives 100,000, and 1300 stays as it is, since the rule does not round to `step`.
  const [limit, setLimit] = useSetting('safeSeedLength');
  return (
    <SettingsPage
      title="Seed budget"
      description="Maximum inline fork seed length before the seed is represented as an attached document marker."
    >
      <SettingsSection>
        <NumberRow
          label="Inline seed limit"
          min={MIN_CHARACTERS}
          max={MAX_CHARACTERS}
          step={512}
          value={limit}
          rule={(typed) =>
            Math.min(MAX_CHARACTERS, Math.max(MIN_CHARACTERS, typed || DEFAULT_APP_SETTINGS.safeSeedLength))
          }
          onCommit={setLimit}
        />
      </SettingsSection>
    </SettingsPage>
  );
}
