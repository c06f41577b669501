/*
 * Reads a task's plan and changes it as a whole: the stored steps are loaded, altered in memory
 * and saved together, and the answer is a snapshot with totals counted afresh. Calls without a
 * conversation id work on the plan under GLOBAL_KEY.
 */
import { randomUUID } from 'node:crypto';
import { GLOBAL_KEY, type PlanSnapshot, type PlanStep, type PlanStepStatus, type PlanUpdate } from '#bridge';
import { asString } from '#services/base';
import { loadState, savePlanSteps } from './persistence';

export function getPlanSnapshot(conversationId?: string): PlanSnapshot {
  const key = conversationId ?? GLOBAL_KEY;
  return snapshotOf(key, loadState(key).planSteps);
}

/**
 * A merge changes the steps it names and appends the others; it never removes or reorders. A status alone for a step
 * that is gone adds nothing.
 */
export function applyUpdatePlan(conversationId: string | undefined, { replace, steps }: PlanUpdate): PlanSnapshot {
  const key = conversationId ?? GLOBAL_KEY;
  const plan = replace ? [] : loadState(key).planSteps;
  for (const { id, text, status } of Array.isArray(steps) ? steps : []) {
    // Looks in the growing plan, so a later entry of the same request also meets the steps added
    // before it.
    const namesake = plan.find((step) => step.id === id);
    const isStatusAlone = id && status && text === undefined;
    if (namesake && !replace) {
      namesake.text = String(text ?? namesake.text);
      namesake.status = status ?? namesake.status;
    } else if (replace || !isStatusAlone) {
      // Only a replace gets here with a namesake: of '3', '3' the second is kept under a random
      // id.
      const freeId = namesake ? undefined : asString(id);
      plan.push({ id: freeId ?? randomUUID(), text: String(text ?? ''), status: status ?? 'pending' });
    }
  }
  savePlanSteps(key, plan);
  return snapshotOf(key, plan);
}

function snapshotOf(conversationId: string, steps: PlanStep[]): PlanSnapshot {
  const count = (status: PlanStepStatus) => steps.filter((step) => step.status === status).length;
  const totals = { pending: count('pending'), in_progress: count('in_progress'), done: count('done') };
  return { conversationId, steps, totals: { ...totals, total: steps.length } };
}
