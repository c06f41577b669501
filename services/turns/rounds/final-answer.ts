import type { Message } from '#bridge';
import { untilAborted } from '#services/base';
import { isPlanModeActive } from '#services/conversations';
import { readSettings } from '#services/settings';
import { fireHooks } from '#services/tools';
import { resolveWorldModelConfig, runFollowThroughCheck } from '#services/verification';
import { consumeSteersAtBoundary } from '../control/steer-delivery';
import { emitPhase } from '../pipeline/phase';
import { emitDone, emitRoundComplete, isReplaced } from './events';
import { concatReasoningTrail } from './reasoning-trail';
import { appendReply, MAX_TOOL_ROUNDS, type Reply, type RunningTurn, saveTurnMessage, takeAttachments } from './turn';

/** Saves a reply without calls. Answers null when a steer or an open goal sends the model back to work. */
export async function concludeWithAnswer(turn: RunningTurn, reply: Reply): Promise<Message | null> {
  const { runtime, model, reasonings } = turn;
  const { conversationId, signal } = runtime;
  const reasoning =
    reasonings.length > 0 ? concatReasoningTrail([...reasonings, reply.reasoning ?? '']) : reply.reasoning;
  const { content } = reply;
  const message = saveTurnMessage(runtime, {
    role: 'assistant',
    content,
    model,
    reasoning,
    ...takeAttachments(runtime),
  });
  appendReply(turn, reply);

  if (!signal.aborted && (await takesSteer(turn, message))) return null;

  const { mode, followThroughRounds } = resolveWorldModelConfig(readSettings());
  if (mode === 'full' && followThroughRounds > 0) {
    const complaint = signal.aborted ? undefined : await checkFollowThrough(turn, followThroughRounds);
    if (signal.aborted) {
      emitDone(message);
      throw signal.reason;
    }
    if (complaint) {
      turn.messages.push({ role: 'user', content: complaint });
      emitRoundComplete(runtime, message);
      return null;
    }
  }

  if (!isReplaced(runtime)) emitPhase(conversationId, 'done');
  emitDone(message);
  void fireHooks('agentStop', { conversationId });
  return message;
}

async function takesSteer({ runtime, messages, model }: RunningTurn, answer: Message): Promise<boolean> {
  if (runtime.steersFor(null).length === 0) return false;
  emitRoundComplete(runtime, answer);
  const { delivered } = await consumeSteersAtBoundary(runtime, messages, model);
  return delivered > 0;
}

/** Answers the complaint for the model when goals of the task are still open. */
async function checkFollowThrough(turn: RunningTurn, maxRounds: number): Promise<string | undefined> {
  const { conversationId, correlationId, signal } = turn.runtime;
  try {
    // A plan changes nothing, so the goals wait for the turn that carries it out.
    if (isPlanModeActive(conversationId)) return undefined;
    const check = await untilAborted(
      runFollowThroughCheck({
        conversationId,
        correlationId,
        signal,
        workspaceRoot: turn.workspacePath,
        maxRounds,
        atRoundCap: turn.round + 1 >= MAX_TOOL_ROUNDS,
      }),
      signal,
    );
    if (check.systemNote) {
      emitDone(saveTurnMessage(turn.runtime, { role: 'system', content: check.systemNote, stage: 'system' }));
    }
    return check.continue ? check.complaint : undefined;
  } catch (error) {
    if (!signal.aborted) console.error('[chat] follow-through failed; settling normally:', error);
    return undefined;
  }
}
