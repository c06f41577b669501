// A call leaves a row and events. The row is deleted with its task and the events are not, so secrets are
// taken out of the events. No call fails because it could not be recorded.

import type { ToolCallRecord, ToolDescriptor, ToolEndStatus } from '#bridge';
import { redactSecrets } from '#services/base';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { getToolCall, insertToolCall, updateToolCall } from './store';

export interface ToolCallEnd
  extends Pick<ToolCallRecord, 'result' | 'error' | 'finishedAt' | 'approvalSource' | 'parentCallId'> {
  status: ToolEndStatus;
  correlationId?: string;
}

const END_EVENTS = {
  done: { type: 'tool.call.completed', severity: 'info' },
  error: { type: 'tool.call.failed', severity: 'error' },
  denied: { type: 'tool.call.denied', severity: 'warning' },
} as const;

export function recordCallStart(call: ToolCallRecord, tool: ToolDescriptor | undefined, correlationId?: string): void {
  const { id, toolId, name, conversationId, args = {}, startedAt, parentCallId } = call;
  attempt('recordCallStart persist', () => insertToolCall(call));
  const { providerKind, providerId, risks, requiresApproval } = tool ?? {};
  const argsPreview = attempt('arguments preview', () => boundedJsonPreview(withoutSecrets(args)));
  recordEvent({
    type: 'tool.call.started',
    actorKind: 'model',
    conversationId,
    correlationId,
    toolCallId: id,
    entityKind: 'tool',
    entityId: toolId,
    redaction: 'preview',
    payload: { toolId, name, providerKind, providerId, risks, requiresApproval, startedAt, argsPreview, parentCallId },
  });
}

export function recordCallEnd(callId: string, end: ToolCallEnd): void {
  const { status, result, error, finishedAt = Date.now(), approvalSource, correlationId } = end;
  const started = attempt('recordCallEnd persist', () => getToolCall(callId));
  const durationMs = started && Math.max(0, finishedAt - started.startedAt);
  if (started) attempt('recordCallEnd persist', () => updateToolCall(callId, { ...end, finishedAt, durationMs }));

  if (status === 'denied' && !isSelfDenialSource(approvalSource)) return;
  recordEvent({
    ...END_EVENTS[status],
    actorKind: 'tool',
    conversationId: started?.conversationId,
    correlationId,
    toolCallId: callId,
    entityKind: 'tool',
    entityId: started?.toolId,
    redaction: 'preview',
    payload: {
      status,
      durationMs,
      finishedAt,
      approvalSource: approvalSource ?? 'none',
      resultPreview: boundedJsonPreview(withoutSecrets(result)) ?? null,
      errorPreview: boundedJsonPreview(withoutSecrets(error)) ?? null,
    },
  });
}

/** The denial did not come from the approvals service, which records its own. */
function isSelfDenialSource(source: string | undefined): boolean {
  return !source || source === 'none' || source === 'self';
}

/** Redacts every text in the value. It must come before the cut, which could part a secret from its name. */
function withoutSecrets(value: unknown): unknown {
  if (typeof value === 'string') return redactSecrets(value);
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(withoutSecrets);
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withoutSecrets(member)]));
}

function attempt<T>(operation: string, work: () => T): T | undefined {
  try {
    return work();
  } catch (error) {
    console.error(`[tool-registry] ${operation} failed:`, error);
    return undefined;
  }
}
