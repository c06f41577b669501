/*
 * Declares the requests that manage automations, run one at once and check a cron expression.
 * `update` sends the id and the patch as two arguments, hence its arity of 2; the others send one
 * or none.
 */
import { request } from '../declare';
import type {
  Automation,
  AutomationInput,
  AutomationPatch,
  AutomationRunOutcome,
  CronValidation,
} from '../records/automations';

export const automations = {
  list: request<[], Automation[]>('automations:list', 0),
  create: request<[input: AutomationInput], Automation>('automations:create', 1),
  update: request<[id: string, patch: AutomationPatch], Automation>('automations:update', 2),
  delete: request<[id: string], true>('automations:delete', 1),
  runNow: request<[id: string], AutomationRunOutcome>('automations:runNow', 1),
  validateCron: request<[expr: string], CronValidation>('automations:validateCron', 1),
};
