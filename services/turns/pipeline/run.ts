/*
 * Carries one checked call through its whole life. The start is announced to the chat and the
 * audit store, then plan mode, the approval, the hooks before the call and the tool itself follow
 * in that order, and the first that refuses settles the matter. A refusal is an ordinary outcome
 * with the status `denied`, so the later hooks see it and it is recorded like a result. An
 * exception skips that normal ending, so `runCall` closes the audit row itself before it passes
 * the error on.
 */
import { chat, type ToolEndStatus } from '#bridge';
import { errorMessage, untilAborted } from '#services/base';
import { emitChatEvent, isPlanModeActive } from '#services/conversations';
import { trace } from '#services/db';
import { fireHooks, isMutatingDescriptor, toolRegistry } from '#services/tools';
import { recordWorldModelOutcome, releaseOpenGoals } from '#services/verification';
import { approve } from './approval';
import { type CallingTurn, type CheckedCall, taskWorkspaceOf } from './call';
import { DENIED_BY_USER, dispatch } from './dispatch';
import { emitPhase, inferPhaseFromDescriptor } from './phase';

const CANCELLED = 'Tool call cancelled; already-issued effects may have completed.';
const BLOCKED_BY_PLAN_MODE =
  'Blocked: plan mode is active for this conversation. Read-only tools are still available; call `exit_plan_mode` ' +
  '(or have the user click "Exit plan mode" in the banner) to allow mutating tools.';

interface Outcome {
  result: string;
  status: ToolEndStatus;
  approvalSource: string;
}

/** Takes a call from its start event to its end event, and answers its result. Its audit row always gets an end. */
export async function runCall(call: CheckedCall, turn: CallingTurn): Promise<string> {
  const { signal, correlationId } = turn;
  const startedAt = start(call, turn);
  // Not every tool ends when the turn is stopped, and the turn does not wait for one that does not.
  const outcome = await untilAborted(runWithHooks(call, turn), signal).catch((error) => {
    // Once the turn is stopped, whatever was thrown is recorded as a cancellation, because the
    // tool may have got partway.
    const reason = signal.aborted ? CANCELLED : errorMessage(error);
    toolRegistry.recordCallEnd(call.id, { status: 'error', error: reason, correlationId });
    throw error;
  });
  end(call, outcome, startedAt, turn);
  return outcome.result;
}

function start(
  { id: callId, tool, args }: CheckedCall,
  { conversationId, correlationId, signal }: CallingTurn,
): number {
  const { id: toolId, name, title, risks, providerKind, transcriptHidden } = tool;
  // A tool without an MCP origin is shown under the server `internal`, with its own name.
  const { serverId, toolName } = tool.mcp ?? { serverId: 'internal', toolName: name };
  const startedAt = Date.now();
  trace('resolveToolCall.enter', { callId, conversationId, toolName: name, parentSignalAborted: signal.aborted });
  const card = { serverId, toolName, title, risks, providerKind, transcriptHidden };
  emitChatEvent(chat.onToolCall, { callId, conversationId, ...card, startedAt, args });
  const record = { id: callId, toolId, name, conversationId, args, startedAt };
  toolRegistry.recordCallStart({ ...record, status: 'running' }, correlationId);
  emitPhase(conversationId, inferPhaseFromDescriptor(tool));
  return startedAt;
}

/** The hooks after a call also see the calls that were refused. */
async function runWithHooks(call: CheckedCall, turn: CallingTurn): Promise<Outcome> {
  const outcome = await decideAndRun(call, turn);
  turn.signal.throwIfAborted();
  await fireHooks('postToolUse', { ...hookContext(call, turn), result: outcome.result }, turn.signal);
  return outcome;
}

async function decideAndRun(call: CheckedCall, turn: CallingTurn): Promise<Outcome> {
  // Plan mode comes before the approval, so the user is not asked about a call that would be
  // refused anyway. `end` tells this refusal from the others by its source.
  if (isMutatingDescriptor(call.tool) && isPlanModeActive(turn.conversationId)) {
    return { result: BLOCKED_BY_PLAN_MODE, status: 'denied', approvalSource: 'plan-mode' };
  }
  const { decision, source: approvalSource } = await approve(call, turn);
  // The turn may have gone on without this call while the approval was pending. If the answer
  // comes after the stop, the abandoned call must not reach the hooks and the tool.
  turn.signal.throwIfAborted();
  if (decision !== 'allow') return { result: DENIED_BY_USER, status: 'denied', approvalSource };

  const { blocked, blockReason } = await fireHooks('preToolUse', hookContext(call, turn), turn.signal);
  turn.signal.throwIfAborted();
  if (blocked) {
    // An empty reason falls back to the fixed text too, which `??` would not do. The source stays
    // that of the approval, so `end` releases the goals here as well.
    return { result: `Blocked by hook: ${blockReason || 'preToolUse refused'}`, status: 'denied', approvalSource };
  }
  return { ...(await dispatch(call, turn)), approvalSource };
}

function hookContext({ tool, args }: CheckedCall, { conversationId, workspacePath }: CallingTurn) {
  return { conversationId, toolName: tool.name, args, cwd: workspacePath };
}

function end({ id: callId, tool, args }: CheckedCall, outcome: Outcome, startedAt: number, turn: CallingTurn): void {
  const { conversationId, correlationId } = turn;
  const { result, status, approvalSource } = outcome;
  const finishedAt = Date.now();
  // The start was taken before the approval, so the duration includes the wait for the user and
  // the hooks, not just the tool.
  const duration = finishedAt - startedAt;
  // A search that never ran must not be taken for one that found nothing.
  if (status !== 'denied') recordWorldModelOutcome(taskWorkspaceOf(turn), { toolName: tool.id, args, result, status });
  // The goals would send the model back to ask again. Those of a plan only wait for the work to begin.
  if (status === 'denied' && approvalSource !== 'plan-mode') releaseOpenGoals(conversationId);
  // A refusal goes under `result`, as a success does. Only the status `error` moves the text to
  // the other field.
  const text = status === 'error' ? { error: result } : { result };
  toolRegistry.recordCallEnd(callId, { status, ...text, finishedAt, approvalSource, correlationId });
  const shownStatus = status === 'done' ? 'success' : status;
  emitChatEvent(chat.onToolCallResult, { callId, conversationId, result, duration, status: shownStatus });
  trace('resolveToolCall.return', { callId, toolName: tool.name, duration, status, resultLen: result.length });
}
