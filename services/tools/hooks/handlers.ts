/*
 * Lets the page manage the stored hooks and try out a script without storing it, checking required
 * fields before the store or the script runner is reached.
 */
import { hooks } from '#bridge';
import { asString, handle } from '#services/base';
import { testHook } from './script-hook';
import { createHook, deleteHook, listHooks, updateHook } from './store';

export function registerHooksHandlers(): void {
  handle(hooks.list, listHooks);
  handle(hooks.create, (input) => {
    if (![input?.event, input?.label, input?.command].every(asString))
      throw new Error('event, label, command required');
    return createHook(input);
  });
  handle(hooks.update, (id, patch) => {
    updateHook(id, patch ?? {});
    return true;
  });
  handle(hooks.delete, (id) => {
    deleteHook(id);
    return true;
  });
  handle(hooks.test, (request) => {
    // Only the type is checked, so an empty script may be tried out.
    if (typeof request?.code !== 'string') throw new Error('code required');
    if (!request.event) throw new Error('event required');
    return testHook(request);
  });
}
