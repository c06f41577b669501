/*
 * Holds two general choices: whether conversation titles are generated, and what Enter does while
 * a turn is running. Both are bound straight to their settings through `useSetting`, so there is
 * no save step on the page.
 */
import { Checkbox, ChoiceCard, SettingsSection } from '#ui/kit';
import { SettingsPage, useSetting } from '../controls';
import styles from './behaviour.module.css';

/**
 * `value` is what gets stored and compared. The remaining fields are spread into the card as its
 * props, so a new field here would also reach `ChoiceCard`.
 */
const FOLLOW_UPS = [
  { value: 'steer', label: 'Steer', description: 'Add input to the current turn at its next safe boundary.' },
  { value: 'queue', label: 'Queue', description: 'Save input for the next turn without changing the current one.' },
] as const;

export function GeneralSettings() {
  const [aiTitles, setAiTitles] = useSetting('aiGeneratedTitles');
  // The cards carry the radio role inside a radiogroup, as exactly one answer applies. Picking one
  // replaces the other.
  const [followUp, setFollowUp] = useSetting('followUpBehavior');
  return (
    <SettingsPage title="General">
      <SettingsSection title="Conversation titles">
        <Checkbox
          label="AI-generated titles"
          hint="After the first response, ask DeepSeek for a 3-5 word title. Defaults off - without it we use the first 40 characters of your opening message."
          checked={aiTitles}
          onChange={setAiTitles}
        />
      </SettingsSection>
      <SettingsSection bare title="Follow-up behavior" description="Choose what Enter does while a turn is running.">
        <div role="radiogroup" aria-label="Follow-up behavior" className={styles.pairs}>
          {FOLLOW_UPS.map(({ value, ...texts }) => (
            <ChoiceCard
              key={value}
              role="radio"
              selected={value === followUp}
              onSelect={() => setFollowUp(value)}
              {...texts}
            />
          ))}
        </div>
      </SettingsSection>
    </SettingsPage>
  );
}
