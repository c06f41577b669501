// The modes that Shift+Tab steps through.

import { type PermissionsMode, toast, useChatStore, usePlanStore, useUiStore } from '#ui/state';
import { planMode } from './plan-mode';

type ModeSlot = PermissionsMode | 'plan';

const MODE_CYCLE: ModeSlot[] = ['default', 'auto-review', 'full', 'plan'];

const SLOT_LABELS: Record<ModeSlot, string> = {
  default: 'Default permissions',
  'auto-review': 'Auto-review',
  full: 'Full access',
  plan: 'Plan mode',
};

export async function cycleMode(): Promise<void> {
  const ui = useUiStore.getState();
  // A task keeps its own plan mode. The interface's flag stands in only until there is one.
  const hasTask = useChatStore.getState().activeConversationId !== null;
  const isPlanning = hasTask ? usePlanStore.getState().planModeActive : ui.planMode;
  const next = MODE_CYCLE[MODE_CYCLE.indexOf(isPlanning ? 'plan' : ui.permissionsMode) + 1] ?? 'default';

  if (isPlanning || next === 'plan') {
    if (!hasTask) ui.togglePlanMode();
    else if (!(await planMode.toggle())) return toast.error('Could not change plan mode.');
  }
  if (next !== 'plan') ui.setPermissionsMode(next);
  toast.info(`Mode: ${SLOT_LABELS[next]}`);
}
