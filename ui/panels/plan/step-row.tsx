// The model changes the plan while the user edits it. So a change names only the field that the user touched, and
// what the model sends never reaches into a box that has the focus.

import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { PlanStep, PlanStepStatus } from '#bridge';
import { type Option, Select, TextArea, type Tone, takesKey } from '#ui/kit';
import { toast, usePlanStore } from '#ui/state';
import styles from './plan.module.css';

const STATUS_LABELS: Option<PlanStepStatus>[] = [
  { value: 'pending', label: 'Pending' },
  { value: 'in_progress', label: 'In progress' },
  { value: 'done', label: 'Done' },
];

const STATUS_TONE: Record<PlanStepStatus, Tone> = { pending: 'muted', in_progress: 'accent', done: 'success' };

export function StepRow({ taskId, step, number }: { taskId: string; step: PlanStep; number: number }) {
  const box = useRef<HTMLTextAreaElement>(null);
  const [draft, setDraft] = useState(step.text);
  const edited = useRef(false);

  async function change(fields: Partial<PlanStep>): Promise<void> {
    const saved = await usePlanStore.getState().updatePlan(taskId, [{ id: step.id, ...fields }]);
    if (!saved) toast.error('Failed to update plan');
  }

  function endEdit(): void {
    const text = draft.trim();
    if (!edited.current) setDraft(step.text);
    else if (text && text !== step.text) void change({ text });
    edited.current = false;
  }

  useEffect(() => {
    if (document.activeElement !== box.current) setDraft(step.text);
  }, [step]);

  // A box that is removed while it has the focus gets no blur event.
  const onRemoval = useEffectEvent(() => edited.current && endEdit());
  useEffect(() => () => void onRemoval(), []);

  return (
    <div className={styles.step}>
      <Select
        aria-label={`Status of step ${number}`}
        tone={STATUS_TONE[step.status] ?? 'muted'}
        options={STATUS_LABELS}
        value={step.status}
        onChange={(status) => change({ status })}
      />
      <TextArea
        ref={box}
        rows={1}
        aria-label={`Step ${number}`}
        value={draft}
        onChange={(text) => {
          edited.current = true;
          setDraft(text);
        }}
        onBlur={endEdit}
        onKeyDown={leaveOnEnter}
      />
    </div>
  );
}

function leaveOnEnter(event: KeyboardEvent<HTMLTextAreaElement>): void {
  if (event.key !== 'Enter' || event.shiftKey || !takesKey(event)) return;
  event.preventDefault();
  event.currentTarget.blur();
}
