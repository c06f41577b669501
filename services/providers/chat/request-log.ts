/*
 * Ties the trace lines and events of one model call together. `startRequestLog` records the start
 * at once and returns closures that share the start time, the trace id and the audit. The caller
 * should end with either `completed` or `failed`, as nothing here prevents a second ending.
 */
import { randomUUID } from 'node:crypto';
import type { EventInput, Fields, ModelDescriptor } from '#bridge';
import { errorMessage } from '#services/base';
import { trace } from '#services/db';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { errorClassOf } from './errors';
import type { ModelRequestAudit } from './types';

interface Ending {
  retryCount: number;
  cancelled: boolean;
}

export type RequestLog = ReturnType<typeof startRequestLog>;

/** Records the start of one call, and hands back how to record its end. Only counts and names go in, never text. */
export function startRequestLog(
  model: ModelDescriptor,
  request: { streaming: boolean; toolCount: number },
  audit: ModelRequestAudit | undefined,
) {
  const startedAt = Date.now();
  const traceId = randomUUID().slice(0, 8);

  function record(event: Pick<EventInput, 'type' | 'actorKind' | 'severity'>, details?: Fields): void {
    // Without an audit no event is recorded, but `trace` still works.
    if (!audit) return;
    const { conversationId, correlationId, role, purpose = 'main' } = audit;
    const { id, provider, apiModelId } = model;
    // Later spreads win, so a member of `details` replaces one of the same name before it.
    const payload = { provider, model: id, apiModelId, ...request, role, purpose, ...details };
    recordEvent({ ...event, conversationId, correlationId, entityKind: 'model', entityId: id, payload });
  }

  record({ type: 'model.request.started', actorKind: 'system', severity: 'info' });
  return {
    trace(tag: string, fields?: Fields): void {
      // This calls the imported function; a method's name is not in scope inside its own body, so
      // there is no recursion.
      trace(tag, { traceId, ...fields });
    },
    completed(ending: Ending & { emittedToolCallCount: number; finishReason?: string }): void {
      // A cancelled call can still count as completed, and then has severity "warning".
      record(
        { type: 'model.request.completed', actorKind: 'model', severity: ending.cancelled ? 'warning' : 'info' },
        { ...ending, durationMs: Date.now() - startedAt },
      );
    },
    failed(error: unknown, ending: Ending & { httpStatus?: number }): void {
      // The severity stays "error" even when `cancelled` is true.
      record(
        { type: 'model.request.failed', actorKind: 'model', severity: 'error' },
        {
          ...ending,
          durationMs: Date.now() - startedAt,
          errorClass: errorClassOf(error),
          errorPreview: boundedJsonPreview(errorMessage(error)),
        },
      );
    },
  };
}
