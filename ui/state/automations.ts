/*
 * Holds the automations that the views list and sends their changes to the back end. Creating,
 * updating and running an automation load the list again once the back end has agreed, whereas a
 * removal only filters the list held here. The answer tells how the action itself went, so a
 * reload that fails afterwards does not alter it.
 */
import { create } from 'zustand';
import type { Automation, AutomationInput, AutomationPatch, CronValidation } from '#bridge';
import { request, requestOrToast } from './request';
import { toast } from './toasts';

/** A failure becomes a toast, and a null or false answer. */
interface AutomationsStore {
  automations: Automation[];
  /**
   * Set by the first load that succeeds and not cleared again, which tells an empty list from one
   * still to come.
   */
  loaded: boolean;
  refresh(): Promise<void>;
  create(input: AutomationInput): Promise<Automation | null>;
  update(id: string, patch: AutomationPatch): Promise<boolean>;
  remove(id: string): Promise<boolean>;
  /** Settles when the run has ended, with whether it completed. */
  runNow(id: string): Promise<boolean>;
  validateCron(expression: string): Promise<CronValidation>;
}

export const useAutomationsStore = create<AutomationsStore>((set, get) => ({
  automations: [],
  loaded: false,

  async refresh() {
    const answer = await requestOrToast(window.api.automations.list(), 'Load automations failed');
    if (answer.success) set({ automations: answer.data, loaded: true });
  },

  async create(input) {
    const answer = await requestOrToast(window.api.automations.create(input), 'Create failed');
    if (!answer.success) return null;
    await get().refresh();
    return answer.data;
  },

  async update(id, patch) {
    const { success } = await requestOrToast(window.api.automations.update(id, patch), 'Update failed');
    if (success) await get().refresh();
    return success;
  },

  async remove(id) {
    const { success } = await requestOrToast(window.api.automations.delete(id), 'Delete failed');
    // The list is read after the await, so a refresh that ended meanwhile is kept.
    if (success) set({ automations: get().automations.filter((automation) => automation.id !== id) });
    return success;
  },

  async runNow(id) {
    // Shown before the request, because the answer comes only when the run has ended.
    toast.success('Automation queued.');
    const answer = await requestOrToast(window.api.automations.runNow(id), 'Run failed');
    if (!answer.success) return false;
    // The answer supplies the status but the failure text comes from the list, which must
    // therefore be reloaded first.
    await get().refresh();
    const { status } = answer.data;
    const lastResult = get().automations.find((automation) => automation.id === id)?.lastResult;
    if (status === 'failed') toast.error(`Run failed: ${lastResult ?? 'no result was recorded'}`);
    if (status === 'already-running') toast.info('This automation is already running.');
    return status === 'completed';
  },

  async validateCron(expression) {
    const answer = await request(window.api.automations.validateCron(expression));
    // A failed request counts as an invalid expression and raises no toast.
    return answer.success ? answer.data : { valid: false, error: answer.error };
  },
}));
