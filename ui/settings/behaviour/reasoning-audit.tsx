/*
 * Offers one checkbox that decides whether earlier reasoning is sent along with later requests. It
 * is bound directly to its setting, and the page does nothing to reasoning that is already saved.
 */
import { Checkbox, SettingsSection } from '#ui/kit';
import { SettingsPage, useSetting } from '../controls';

export function ReasoningAuditSettings() {
  // The checkbox changes this flag and nothing else, so it can be flipped back and forth without
  // loss. The tag in the hint is a string expression because JSX would read it as an element.
  const [included, setIncluded] = useSetting('includePastReasoningInContext');
  return (
    <SettingsPage
      title="Reasoning audit"
      description="Every assistant turn's chain-of-thought is persisted alongside the visible reply. The Reasoning-Trace Viewer shows that trail. Past reasoning can be re-fed on the next turn when the toggle below is on."
    >
      <SettingsSection>
        <Checkbox
          label="Include past reasoning in API context"
          hint={
            <>
              When on (default), each past assistant row's saved reasoning is re-fed into the next turn's API request as
              a leading <code>{'<think>…</think>'}</code> block so the model can audit its own prior chain-of-thought.
              Trade-off: each rehydrated block inflates context tokens. If a long conversation hits a model's context
              limit, flip this off — the on-disk audit trail stays intact, only the live API stack stops carrying past
              reasoning.
            </>
          }
          checked={included}
          onChange={setIncluded}
        />
      </SettingsSection>
    </SettingsPage>
  );
}
