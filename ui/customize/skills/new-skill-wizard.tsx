/*
 * Leads through three steps to create a skill. One form draft is shared by all the steps, so going
 * back and forth loses nothing, and `position` picks the step to render. Submitting the form moves
 * on until the last step, where it sends the draft to the skills store. Cancel and a successful
 * creation clear the draft, while closing the flow by other means does not.
 */
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { Badge, Button, Icon } from '#ui/kit';
import { useFormDraft, useSkillsStore } from '#ui/state';
import { Flow } from '../parts/flow';
import { INITIAL, skillInputOf, validateDraft } from './skill-draft';
import { IdentityStep, PreviewStep, TriggerStep } from './wizard-steps';

/**
 * The order here is the order of the wizard and of the numbered chips. The preview has to stay
 * last, because its submit creates the skill and does not advance `position`.
 */
const STEPS = ['identity', 'trigger', 'preview'] as const;

export function NewSkillWizard({ onClose }: { onClose(): void }) {
  const draft = useFormDraft(['new-skill'], INITIAL);
  const [position, setPosition] = useState(0);
  const [busy, setBusy] = useState(false);
  const step = STEPS[position];
  const { name, description, content } = draft.fields;
  // `validateDraft` skips fields that are not passed, so blank content raises no message here.
  const identityIssues = validateDraft({ name, description });
  // Name and description are needed on each step, content only at the preview. Blank content
  // therefore disables Create but not Next.
  const canGoOn = identityIssues.length === 0 && (step !== 'preview' || content.trim() !== '');

  function finish() {
    draft.clear();
    onClose();
  }

  async function create() {
    // A second submit while the request is running must not create the skill twice.
    if (busy) return;
    setBusy(true);
    const created = await useSkillsStore.getState().createSkill(skillInputOf(draft.fields));
    setBusy(false);
    // On failure the wizard stays on the preview with the draft as it was.
    if (created) finish();
  }

  return (
    <Flow
      title="New skill"
      navigation={<StepChips position={position} />}
      error={identityIssues.join(', ')}
      onClose={busy ? undefined : onClose}
      onSubmit={step === 'preview' ? create : () => setPosition(position + 1)}
      footer={
        <>
          <Button variant="secondary" disabled={busy} onClick={finish}>
            Cancel
          </Button>
          <div className="inline push">
            {position > 0 && (
              <Button variant="secondary" disabled={busy} onClick={() => setPosition(position - 1)}>
                Back
              </Button>
            )}
            <Button type="submit" variant="primary" busy={busy} disabled={!canGoOn}>
              {step !== 'preview' ? 'Next' : busy ? 'Creating…' : 'Create'}
            </Button>
          </div>
        </>
      }
    >
      {step === 'identity' && <IdentityStep {...draft} />}
      {step === 'trigger' && <TriggerStep {...draft} />}
      {step === 'preview' && <PreviewStep {...draft} />}
    </Flow>
  );
}

/**
 * The index counts from 0 and the label from 1, so position 1 marks the chip "2. trigger" as
 * current.
 */
function StepChips({ position }: { position: number }) {
  return (
    <ul className="inline" data-gap="4" aria-label="Steps">
      {STEPS.map((step, index) => (
        <li key={step} className="inline" data-gap="4" aria-current={index === position ? 'step' : undefined}>
          {index > 0 && <Icon icon={ChevronRight} size="sm" tone="muted" />}
          <Badge variant={index === position ? 'active' : undefined}>{`${index + 1}. ${step}`}</Badge>
        </li>
      ))}
    </ul>
  );
}
