// How the windows and a task's next prompt learn of agent work. Work that a tool call waited for has told the
// model already, so only work that ends in the background leaves a notice.

import { type AgentRunEvent, type AsyncEvent, type Fields, tasks } from '#bridge';
import { errorMessage, fitText } from '#services/base';
import { emitChatEvent, getConversation } from '#services/conversations';
import { enqueueAsyncEvent, notifyTaskChange, STRATEGY_COMPLETED } from '#services/turns';

const MAX_RESULT_LENGTH = 16_384;

/** For every start and end of a run. Never fails. */
export function broadcastAgentRunEvent(event: AgentRunEvent): void {
  notifyTaskChange({ kind: 'agent-run', conversationId: event.parentConvId, entityId: event.runId });
  emitChatEvent(tasks.onNotify, event);
  try {
    enqueueAgentRunNotification(event);
  } catch (error) {
    console.error('[agent-run-notify] async notification enqueue failed:', error);
  }
}

function enqueueAgentRunNotification({ parentConvId, parentRunId, ...payload }: AgentRunEvent): AsyncEvent | null {
  if (!payload.background || payload.status === 'running' || !parentConvId || isTaskGone(parentConvId)) return null;
  const createdAt = payload.finishedAt;
  return enqueueAsyncEvent({ conversationId: parentConvId, kind: 'agent:run:notify', payload, createdAt });
}

/** For a tool call that a steer has released: the outcome of its work goes to the task's next prompt. Never fails. */
export async function announceWhenSettled(toolName: string, conversationId: string, work: Promise<unknown>) {
  const outcome: Fields = await work.then(
    (result) => ({
      message: `${toolName} finished after root Steering released the wait.`,
      resultText: fitText(JSON.stringify(result), MAX_RESULT_LENGTH),
    }),
    (error) => ({ error: errorMessage(error) }),
  );
  if (isTaskGone(conversationId)) return;
  try {
    enqueueAsyncEvent({ conversationId, kind: STRATEGY_COMPLETED, payload: { strategy: toolName, ...outcome } });
  } catch (error) {
    console.error(`[agents] the result of ${toolName} could not be queued:`, error);
  }
}

/** False while the database cannot tell. */
export function isTaskGone(conversationId: string): boolean {
  try {
    return !getConversation(conversationId);
  } catch {
    return false;
  }
}
