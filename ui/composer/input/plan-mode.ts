import { useChatStore, usePlanStore } from '#ui/state';

/** Each answers whether it worked. Without a task there is nothing to change. */
export const planMode = {
  async enter(): Promise<boolean> {
    const taskId = useChatStore.getState().activeConversationId;
    return taskId !== null && usePlanStore.getState().enterPlanMode(taskId);
  },
  async exit(): Promise<boolean> {
    const taskId = useChatStore.getState().activeConversationId;
    return taskId !== null && usePlanStore.getState().exitPlanMode(taskId);
  },
  toggle: (): Promise<boolean> => (usePlanStore.getState().planModeActive ? planMode.exit() : planMode.enter()),
};

/** The plan mode of the open task. */
export function usePlanMode() {
  return { active: usePlanStore((state) => state.planModeActive ?? false), ...planMode };
}
