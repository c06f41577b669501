/*
 * Draws the plan of the task in view as a progress count and a list of editable steps, all read
 * from the plan store's single snapshot. While plan mode is active, the header also offers to
 * approve or reject the whole plan. Those buttons and the step rows act through the store, and the
 * panel changes when the store does.
 */
import { ListChecks } from 'lucide-react';
import { useState } from 'react';
import { Badge, Button } from '#ui/kit';
import { toast, usePlanStore } from '#ui/state';
import type { BodyProps } from '../tool-panel/bodies';
import { BodyHeader, BodyScroller } from '../tool-panel/body';
import { PanelEmptyState } from '../tool-panel/empty-state';
import { StepRow } from './step-row';

export function PlanToolPanel({ taskId }: BodyProps) {
  const snapshot = usePlanStore((plan) => plan.snapshot);
  const gated = usePlanStore((plan) => plan.planModeActive);

  // The store holds one snapshot, which may belong to another task. With no snapshot the left side
  // is `undefined`, which differs from a null `taskId` too, so the lines below can rely on a
  // snapshot with steps.
  if (snapshot?.conversationId !== taskId || snapshot.steps.length === 0) {
    const body = 'A plan appears here once the model emits a checklist or enters plan mode.';
    return <PanelEmptyState icon={ListChecks} title="No plan yet" body={body} />;
  }
  const { conversationId, steps, totals } = snapshot;
  return (
    <>
      <BodyHeader>
        <span className="hint">
          {totals.done}/{totals.total}
        </span>
        {gated && <Badge tone="warning">gated</Badge>}
        {gated && <Verdict taskId={conversationId} />}
      </BodyHeader>
      <BodyScroller data-gap="6">
        {steps.map((step, index) => (
          <StepRow key={step.id} taskId={conversationId} step={step} number={index + 1} />
        ))}
      </BodyScroller>
    </>
  );
}

function Verdict({ taskId }: { taskId: string }) {
  const [busyAction, setBusyAction] = useState<'approve' | 'reject'>();
  // Read without subscribing, since only the actions are needed.
  const { setAllStatuses, exitPlanMode, updatePlan } = usePlanStore.getState();

  async function approve(): Promise<void> {
    setBusyAction('approve');
    const marked = await setAllStatuses(taskId, 'done');
    // Plan mode is left even if marking the steps failed, and success is reported only when both
    // calls worked.
    const left = await exitPlanMode(taskId);
    if (marked && left) toast.success('Plan approved');
    else toast.error('Could not approve the full plan');
    setBusyAction(undefined);
  }

  async function reject(): Promise<void> {
    setBusyAction('reject');
    if (await updatePlan(taskId, [], true)) toast.success('Plan rejected');
    else toast.error('Could not reject plan');
    setBusyAction(undefined);
  }

  // One action locks both buttons, so approving and rejecting cannot overlap.
  const disabled = busyAction !== undefined;
  return (
    <div className="inline push" data-gap="2">
      <Button tone="success" disabled={disabled} busy={busyAction === 'approve'} onClick={approve}>
        {busyAction === 'approve' ? 'Approving...' : 'Approve all'}
      </Button>
      <Button tone="error" disabled={disabled} busy={busyAction === 'reject'} onClick={reject}>
        {busyAction === 'reject' ? 'Rejecting...' : 'Reject'}
      </Button>
    </div>
  );
}
