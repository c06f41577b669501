import { create } from 'zustand';
import type { IpcResult, PlanSnapshot, PlanStep, PlanStepStatus } from '#bridge';
import { request } from './request';

interface PlanStore {
  /** The task that the store follows. */
  conversationId: string | null;
  snapshot: PlanSnapshot | null;
  /** Null while it is not known. */
  planModeActive: boolean | null;
  loadForConversation(conversationId: string): Promise<void>;
  applyUpdate(snapshot: PlanSnapshot): void;
  applyModeChange(change: { conversationId: string; active: boolean }): void;
  /** These four answer whether it worked. Reporting a failure is the caller's work. */
  updatePlan(conversationId: string, steps: Partial<PlanStep>[], replace?: boolean): Promise<boolean>;
  setAllStatuses(conversationId: string, status: PlanStepStatus): Promise<boolean>;
  enterPlanMode(conversationId: string): Promise<boolean>;
  exitPlanMode(conversationId: string): Promise<boolean>;
  clear(): void;
}

const UNKNOWN = { snapshot: null, planModeActive: null };

/** The plan of the selected task, and whether that task is in plan mode. */
export const usePlanStore = create<PlanStore>((set, get) => {
  const follows = (id: string) => get().conversationId === id;
  const takesEventsOf = (id: string) => follows(id) || get().conversationId === null;

  async function changeMode(id: string, sent: Promise<IpcResult>, planModeActive: boolean): Promise<boolean> {
    const { success } = await request(sent);
    if (success && follows(id)) set({ planModeActive });
    return success;
  }

  return {
    conversationId: null,
    ...UNKNOWN,

    async loadForConversation(id) {
      set({ conversationId: id, ...UNKNOWN });
      const [plan, mode] = await Promise.all([
        request(window.api.plan.get(id)),
        request(window.api.plan.isModeActive(id)),
      ]);
      if (!follows(id)) return;
      set({ ...(plan.success && { snapshot: plan.data }), planModeActive: mode.success && mode.data });
    },

    applyUpdate(snapshot) {
      if (takesEventsOf(snapshot.conversationId)) set({ snapshot });
    },

    applyModeChange({ conversationId, active }) {
      if (takesEventsOf(conversationId)) set({ planModeActive: active });
    },

    async updatePlan(id, steps, replace = false) {
      const answer = await request(window.api.plan.update(id, { replace, steps }));
      if (answer.success && follows(id)) set({ snapshot: answer.data });
      return answer.success;
    },

    async setAllStatuses(id, status) {
      const { snapshot, updatePlan } = get();
      if (snapshot?.conversationId !== id) return false;
      // Merged by id, so that a step or a text which has not arrived here yet survives.
      const steps = snapshot.steps.map((step) => ({ id: step.id, status }));
      return updatePlan(id, steps);
    },

    enterPlanMode: (id) => changeMode(id, window.api.plan.enterMode(id), true),
    exitPlanMode: (id) => changeMode(id, window.api.plan.exitMode(id), false),
    clear: () => set({ conversationId: null, ...UNKNOWN }),
  };
});
