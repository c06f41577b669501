/*
 * Connects the page to the runtime's waiting questions. An answer is checked only for its id and
 * for being a record; whether its fields fit its kind shows later, in the tool.
 */
import { askUser } from '#bridge';
import { handle, isRecord } from '#services/base';
import { getAskUserRuntime } from './runtime';

export function registerAskUserHandlers(): void {
  handle(askUser.respond, (payload) => {
    if (typeof payload?.requestId !== 'string') throw new Error('requestId required');
    if (!isRecord(payload.answer)) throw new Error('answer required');
    return { matched: getAskUserRuntime().respond(payload.requestId, payload.answer) };
  });
  handle(askUser.list, () => getAskUserRuntime().list());
  handle(askUser.cancelAll, () => ({ cancelled: getAskUserRuntime().cancelAll() }));
}
