import { transaction, withWriteRetry } from '#services/db';
import { maybeSpillToolResult, spillThreshold } from '#services/tools';
import { resolveToolCallWindows } from '../pipeline/windows';
import { withUsableIds } from './call-ids';
import { emitRoundComplete } from './events';
import { appendReply, type Reply, type RunningTurn, saveTurnMessage } from './turn';

/** Saves the reply, runs its calls, saves their results whole and hands them to the model. */
export async function runToolCalls(turn: RunningTurn, reply: Reply): Promise<void> {
  const { runtime, model, workspacePath } = turn;
  const { conversationId, correlationId, signal } = runtime;
  const toolCalls = withUsableIds(reply.toolCalls, turn.messages);
  emitRoundComplete(runtime, saveTurnMessage(runtime, { role: 'assistant', ...reply, toolCalls, model }));
  appendReply(turn, { ...reply, toolCalls });

  const resolutions = await resolveToolCallWindows(toolCalls, {
    conversationId,
    model,
    workspacePath,
    signal,
    correlationId,
  });

  const saveResults = () =>
    resolutions.map(({ callId, result, note }) =>
      saveTurnMessage(runtime, { role: 'tool', content: withNote(note, result), toolCallId: callId }),
    );
  const saved = withWriteRetry(() => transaction(saveResults), { label: 'chat.saveToolResults' });
  for (const [index, { callId, result, note }] of resolutions.entries()) {
    const threshold = spillThreshold(toolCalls[index]?.function.name);
    // Later turns spill the stored text under its message's id, so they share the file when it is the same text.
    const ref = note ? undefined : saved[index]?.id;
    const content = withNote(note, maybeSpillToolResult(result, { threshold, ref }).result);
    turn.messages.push({ role: 'tool', content, tool_call_id: callId });
  }
}

function withNote(note: string | undefined, result: string): string {
  return note ? `${note}\n\n${result}` : result;
}
