/*
 * Answers the requests to list or drain a task's async events, once the untyped id has proved to
 * be usable text.
 */
import { unexposed } from '#bridge';
import { handle, trimmedText } from '#services/base';
import { drainAsyncEventsForPrompt, listPendingAsyncEvents } from '#services/turns';

export function registerAsyncEventHandlers(): void {
  handle(unexposed.asyncEvents.list, (id) => listPendingAsyncEvents(requireTaskId(id)));
  handle(unexposed.asyncEvents.drain, (id) => drainAsyncEventsForPrompt(requireTaskId(id)));
}

/**
 * An id that trims to nothing throws before either function runs.
 */
function requireTaskId(value: unknown): string {
  const id = trimmedText(value);
  if (!id) throw new Error('conversationId required');
  return id;
}
