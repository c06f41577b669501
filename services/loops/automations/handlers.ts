/*
 * Answers the automations calls of the bridge from the store and the runner. Input is checked here
 * before a write, and an id that the store or the runner does not know becomes a thrown error.
 */
import { automations, type CronValidation } from '#bridge';
import { handle, trimmedText } from '#services/base';
import { cronError, nextFireAfter } from '../triggers/cron';
import { describeCron } from '../triggers/describe-cron';
import { runAutomation } from './runner';
import { createAutomation, deleteAutomation, listAutomations, updateAutomation } from './store';

export function registerAutomationsHandlers(): void {
  handle(automations.list, listAutomations);
  handle(automations.create, (input) => {
    if (!input?.label || !input.prompt || !(input.cron || input.trigger)) {
      throw new Error('label, prompt, and cron or trigger required');
    }
    // With a trigger present, createAutomation schedules by the trigger, so a cron text beside it
    // is not checked.
    if (input.cron && !input.trigger) requireCron(input.cron);
    return createAutomation(input);
  });
  handle(automations.update, (id, patch) => {
    if (patch.cron) requireCron(patch.cron);
    return updateAutomation(id, patch) ?? refuseUnknown(id);
  });
  handle(automations.delete, (id): true => {
    deleteAutomation(id);
    return true;
  });
  handle(automations.runNow, async (id) => {
    const outcome = await runAutomation(id);
    // A failed run comes back as an outcome with the status failed; an unknown id is what gets
    // thrown.
    return outcome.status === 'not-found' ? refuseUnknown(id) : outcome;
  });
  handle(automations.validateCron, validateCron);
}

function validateCron(expression: string): CronValidation {
  // Blank text gets a message of its own and does not reach cronError.
  const error = trimmedText(expression) ? cronError(expression) : 'cron expression is required';
  if (error) return { valid: false, error };
  return { valid: true, description: describeCron(expression), nextFireAt: nextFireAfter(expression) };
}

function requireCron(expression: string): void {
  const error = cronError(expression);
  if (error) throw new Error(`invalid cron: ${error}`);
}

function refuseUnknown(id: string): never {
  throw new Error(`no automation with id "${id}"`);
}
