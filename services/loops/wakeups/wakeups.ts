/*
 * Keeps wake-ups in a table and turns each one that is due into a user message in its
 * conversation. Scheduling adds a pending row, and the ticker calls fireDueWakeups, which picks
 * pending rows only, stores their messages and hands the conversations to the turn queue. A row
 * ends as fired, cancelled or error. Each of these changes is pushed as well, after it has been
 * stored.
 */
import { randomUUID } from 'node:crypto';
import { type LoopWakeup, type LoopWakeupFilter, type LoopWakeupInput, loops, unexposed, WAKEUP_PREFIX } from '#bridge';
import { asString, errorMessage, push, trimmedText } from '#services/base';
import { getConversation, saveMessage } from '#services/conversations';
import { transaction } from '#services/db';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { turnRuntimeRegistry } from '#services/turns';
import { readLoopConfig } from '../config';
import { table } from '../store/table';
import { ticker } from '../ticker';
import { queueWakeupTurn, startQueuedTurns } from './turn-queue';

const MAX_PENDING_WAKEUPS_PER_CONVERSATION = 10;
/**
 * Due rows beyond this stay pending. With sixty due, fifty fire in one tick and ten in the next.
 */
const MAX_WAKEUPS_PER_TICK = 50;

const timer = ticker(30_000, '[loops] wake-up tick failed:', fireDueWakeups);
const wakeups = table<LoopWakeup>('loop_wakeups', [
  'id',
  'conversationId',
  'fireAt',
  'prompt',
  'reason',
  'status',
  'createdAt',
  'firedAt',
  'error',
]);

export function startLoopWakeups(): void {
  if (timer.isRunning()) return;
  timer.start();
  // Ticks right away, so that wake-ups which came due while the timer was stopped need not wait
  // for the first interval.
  void timer.tick();
}

export const stopLoopWakeups = timer.stop;

export function scheduleWakeup({ conversationId, delaySeconds, prompt, reason }: LoopWakeupInput): LoopWakeup {
  if (!readLoopConfig().enabled) {
    throw new Error('Loops are disabled. Enable them in Settings → Loops to schedule wake-ups.');
  }
  if (!asString(conversationId)) throw new Error('conversationId required');
  if (!getConversation(conversationId)) throw new Error('conversation not found');
  // Only pending ones count, so firing or cancelling one makes room for another.
  const pending = listWakeups({ conversationId, status: 'pending' }).length;
  if (pending >= MAX_PENDING_WAKEUPS_PER_CONVERSATION) {
    throw new Error(
      `This conversation already has ${pending} pending wake-ups (max ${MAX_PENDING_WAKEUPS_PER_CONVERSATION}). Cancel one first.`,
    );
  }
  // Number.isFinite does not convert, so the string "5" is refused along with NaN and Infinity.
  if (!Number.isFinite(delaySeconds) || delaySeconds < 0) throw new Error('delaySeconds must be a non-negative number');
  if (!asString(prompt)) throw new Error('prompt required');

  // Read once, so that fireAt is exactly the delay after createdAt: 1.5 seconds gives 1500 ms.
  const now = Date.now();
  const wakeup = wakeups.insert({
    id: randomUUID(),
    conversationId,
    fireAt: now + Math.round(delaySeconds * 1000),
    prompt,
    reason: trimmedText(reason) || null,
    status: 'pending',
    createdAt: now,
  });
  push(unexposed.onWakeupScheduled, wakeup);
  recordWakeupEvent('loop.wakeup.scheduled', 'model', wakeup);
  return wakeup;
}

/** False unless it was still pending. */
export function cancelWakeup(id: string): boolean {
  // An unknown id has no status and gives false as well.
  if (wakeups.get(id)?.status !== 'pending') return false;
  const cancelledAt = Date.now();
  // For a cancelled row firedAt holds the time of cancelling.
  wakeups.update(id, { status: 'cancelled', firedAt: cancelledAt });
  push(unexposed.onWakeupCancelled, { id, cancelledAt });
  return true;
}

export function listWakeups(filter?: LoopWakeupFilter): LoopWakeup[] {
  // The rowid settles equal due times by order of insertion, the same order in which they fire.
  return wakeups.filter(filter ?? {}, filter?.newestFirst ? 'fire_at DESC, rowid DESC' : 'fire_at, rowid');
}

/** Those of a task with a running turn stay pending. No turn starts before all have fired, so one answers them all. */
export function fireDueWakeups(now = Date.now()): LoopWakeup[] {
  // Nothing is lost while loops are off: the rows stay pending and fire once loops are on again.
  if (!readLoopConfig().enabled) return [];
  // Busy tasks are filtered out before the cut, or their waiting rows could take up all fifty
  // places and hold back the others. A wake-up that failed returns undefined and drops out of the
  // result.
  const fired = wakeups
    .select("WHERE status = 'pending' AND fire_at <= ? ORDER BY fire_at, rowid", now)
    .filter(({ conversationId }) => !turnRuntimeRegistry.lookupActive(conversationId))
    .slice(0, MAX_WAKEUPS_PER_TICK)
    .flatMap((wakeup) => fire(wakeup, now) ?? []);
  // Needed even when nothing fired, because a task that was busy at an earlier tick may still be
  // in the queue.
  startQueuedTurns();
  return fired;
}

function fire(due: LoopWakeup, firedAt: number): LoopWakeup | undefined {
  const { id, conversationId } = due;
  try {
    const wakeup: LoopWakeup = { ...due, status: 'fired', firedAt };
    // Status and message stand or fall together: if the message cannot be saved, the row does not
    // stay marked as fired.
    const message = transaction(() => {
      wakeups.update(id, wakeup);
      return saveMessage({ id: randomUUID(), conversationId, role: 'user', content: wakeupText(wakeup) });
    });
    push(loops.onFired, { wakeup, message });
    recordWakeupEvent('loop.wakeup.fired', 'system', wakeup);
    // A later wake-up of the same task replaces this prompt in the queue, but its message is
    // already in the conversation, where the one turn reads it.
    queueWakeupTurn(conversationId, wakeup.prompt);
    return wakeup;
  } catch (failure) {
    const error = errorMessage(failure);
    // Takes the row out of pending, so it is not tried again at each tick, and the loop goes on
    // with the next one.
    wakeups.update(id, { status: 'error', firedAt, error });
    push(unexposed.onWakeupError, { id, error });
    return undefined;
  }
}

/** The transcript takes the rest of the first line for the reason, so that must not break. */
function wakeupText({ reason, prompt }: LoopWakeup): string {
  // A run of breaks becomes one space: "two\nlines" is written as "two lines".
  const heading = reason ? `${WAKEUP_PREFIX} ${reason.replace(/[\r\n]+/g, ' ')}` : WAKEUP_PREFIX;
  return `${heading}\n\n${prompt}`;
}

function recordWakeupEvent(type: `loop.wakeup.${'scheduled' | 'fired'}`, actorKind: string, wakeup: LoopWakeup): void {
  const { id, conversationId, fireAt, reason, status, prompt } = wakeup;
  const payload = { id, fireAt, reason, status, promptPreview: boundedJsonPreview(prompt) };
  recordEvent({ type, actorKind, conversationId, entityKind: 'loop_wakeup', entityId: id, payload });
}
