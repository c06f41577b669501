/*
 * Shows a warning bar while the plan store has plan mode on for this task, with a button to leave
 * it. Mode changes come from the bridge into the store, and the bar just reflects the store.
 */
import { useEffect, useState } from 'react';
import { Banner, Button } from '#ui/kit';
import { usePlanStore } from '#ui/state';
import styles from './task-header.module.css';

export function PlanModeBanner({ taskId }: { taskId: string }) {
  const isActive = usePlanStore((plan) => plan.conversationId === taskId && plan.planModeActive);
  const [isExiting, setExiting] = useState(false);
  // Must stand above the early return, so that the hidden bar still hears when the mode is
  // switched on.
  useEffect(() => window.api.plan.onModeChanged(usePlanStore.getState().applyModeChange), []);
  if (!isActive) return null;

  async function exit(): Promise<void> {
    setExiting(true);
    await usePlanStore.getState().exitPlanMode(taskId);
    setExiting(false);
  }

  return (
    <Banner
      tone="warning"
      className={styles.planMode}
      actions={
        <Button size="sm" variant="secondary" busy={isExiting} onClick={exit}>
          {isExiting ? 'Exiting...' : 'Exit & Execute'}
        </Button>
      }
    >
      <strong>Plan mode is on.</strong> Mutating tools are blocked. Review the plan, then execute when ready.
    </Banner>
  );
}
