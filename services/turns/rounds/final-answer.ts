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
  let check: FollowThrough = {};
  if (mode === 'full' && followThroughRounds > 0) {
    if (!signal.aborted) check = await checkFollowThrough(turn, followThroughRounds);
    if (signal.aborted) {
      emitDone(message);
      throw signal.reason;
    }
  }

  const { complaint, note } = check;
  if (complaint) {
    turn.messages.push({ role: 'user', content: complaint });
    emitRoundComplete(runtime, message);
  } else {
    if (!isReplaced(runtime)) emitPhase(conversationId, 'done');
    emitDone(message);
  }
  // The transcript shows messages in the order in which they are sent, and the note is about the answer.
  if (note) emitDone(note);
  if (complaint) return null;
  void fireHooks('agentStop', { conversationId });
  return message;
}

async function takesSteer({ runtime, messages, model }: RunningTurn, answer: Message): Promise<boolean> {
  if (runtime.steersFor(null).length === 0) return false;
  emitRoundComplete(runtime, answer);
  const { delivered } = await consumeSteersAtBoundary(runtime, messages, model);
  return delivered > 0;
}

interface FollowThrough {
  /** For the model, when goals of the task are still open. */
  complaint?: string;
  /** For the user. It is saved, but not sent yet. */
  note?: Message;
}

async function checkFollowThrough(turn: RunningTurn, maxRounds: number): Promise<FollowThrough> {
  const { conversationId, correlationId, signal } = turn.runtime;
  try {
    // A plan changes nothing, so the goals wait for the turn that carries it out.
    if (isPlanModeActive(conversationId)) return {};
    const { complaint, systemNote: content } = await untilAborted(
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
    const note = content ? saveTurnMessage(turn.runtime, { role: 'system', content, stage: 'system' }) : undefined;
    return { complaint, note };
  } catch (error) {
    if (!signal.aborted) console.error('[chat] follow-through failed; settling normally:', error);
    return {};
  }
}
