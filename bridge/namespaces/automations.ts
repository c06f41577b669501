import { unbuiltRequest } from '../declare';
import type {
  Automation,
  AutomationInput,
  AutomationPatch,
  AutomationRunOutcome,
  CronValidation,
} from '../records/automations';

export const automations = {
  list: unbuiltRequest<[], Automation[]>('automations:list', 0),
  create: unbuiltRequest<[input: AutomationInput], Automation>('automations:create', 1),
  update: unbuiltRequest<[id: string, patch: AutomationPatch], Automation>('automations:update', 2),
  delete: unbuiltRequest<[id: string], true>('automations:delete', 1),
  runNow: unbuiltRequest<[id: string], AutomationRunOutcome>('automations:runNow', 1),
  validateCron: unbuiltRequest<[expr: string], CronValidation>('automations:validateCron', 1),
};
