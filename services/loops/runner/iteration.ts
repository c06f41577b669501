/*
 * Carries one loop through one iteration: pick an item, run a model turn on it, then settle the
 * item, the run and the loop. One transaction comes before the turn and another after it, so the
 * long wait in between holds none open. The loop is read again after the turn, because it may have
 * been halted, rescheduled or deleted meanwhile. A loop goes on by getting a next firing time, and
 * ends with a reason that is also pushed to the listeners.
 */
import { type Loop, type LoopBacklogItem, type LoopRun, loops } from '#bridge';
import { push } from '#services/base';
import { transaction } from '#services/db';
import { readLoopConfig } from '../config';
import { countBacklog, listRecentDone, nextBacklogItem, updateBacklogItem } from '../store/backlog';
import { haltLoop, updateLoop } from '../store/loops';
import { finishLoopRun, recordLoopRun } from '../store/runs';
import { buildIterationPrompt, checkCeilings, computeNextFire } from './rules';
import { ITERATION_TIMEOUT_MS, runIterationTurn, type TurnEnd } from './turn';

export interface LoopIterationOutcome {
  /** A turn was started. */
  ran: boolean;
  stopped: boolean;
  /**
   * Set when the loop has stopped, such as 'backlog-empty' or 'max-iterations'.
   */
  reason?: string;
  error?: string;
}

const { started, done, failed, stopped } = loops.onLoopEvent.events;
/**
 * Names no result, so the outcome or error text of the last round stays on an item that is queued
 * again.
 */
const PENDING_AGAIN = { status: 'pending', startedAt: null, finishedAt: null } as const;

/** Works on the loop's next item for one turn, unless the loop is at its end. The loop's task must be idle. */
export async function runLoopIteration(loop: Loop): Promise<LoopIterationOutcome> {
  const { id } = loop;
  const ceiling = checkCeilings(loop);
  const item = nextBacklogItem(id);
  // A ceiling outranks an empty backlog as the reason. An autonomous loop whose last item failed
  // also ends here, on the tick after the failure, without a run being recorded.
  if (ceiling || !item) {
    const reason = endLoop(id, ceiling ?? 'backlog-empty');
    push(stopped, { id, reason });
    return { ran: false, stopped: true, reason };
  }

  // If the app dies after this commit, the item stays in progress and the run open until the sweep
  // at the next start repairs both.
  const { run, prompt } = transaction(() => beginIteration(loop, item));
  const { iteration } = run;
  push(started, { id, iteration, backlogId: item.id });
  const end = await runIterationTurn(loop, prompt);
  const reason = transaction(() => finishIteration(loop, item, run, end));

  // A time-out is reported by a fixed text, while the item keeps the full message from the turn.
  const timedOut = end.status === 'timeout';
  if (end.error === undefined) push(done, { id, iteration });
  else push(failed, { id, iteration, error: timedOut ? 'timeout' : end.error });
  if (reason) push(stopped, { id, reason });
  return { ran: true, stopped: reason !== undefined, reason, error: timedOut ? 'iteration timed out' : end.error };
}

function beginIteration(loop: Loop, item: LoopBacklogItem): { run: LoopRun; prompt: string } {
  const startedAt = Date.now();
  const iteration = loop.iteration + 1;
  // Must come before the count below, which would otherwise include the current item in what
  // remains.
  updateBacklogItem(item.id, { status: 'in_progress', startedAt });
  const ledger = { iteration, remaining: countBacklog(loop.id, 'pending'), completed: listRecentDone(loop.id) };
  return {
    run: recordLoopRun({ loopId: loop.id, iteration, backlogId: item.id, startedAt }),
    prompt: buildIterationPrompt(loop, item.task, ledger),
  };
}

/** Answers the reason when the loop does not go on. Its rows may be gone: deleting a loop lets its turn finish. */
function finishIteration(loop: Loop, item: LoopBacklogItem, run: LoopRun, end: TurnEnd): string | undefined {
  const now = Date.now();
  // A failed run records no tokens, yet the loop is charged for them below, so repeated failures
  // still reach the token budget.
  const succeeded = end.status === 'done';
  finishLoopRun(run.id, { status: end.status, tokensUsed: succeeded ? end.tokens : null, finishedAt: now });
  const current = updateLoop(loop.id, {
    iteration: run.iteration,
    tokensUsed: loop.tokensUsed + end.tokens,
    // More than the watchdog allows can only have passed while the machine slept.
    activeMs: loop.activeMs + Math.min(Math.max(0, now - run.startedAt), ITERATION_TIMEOUT_MS),
    lastIterationAt: now,
  });
  // No row came back, so the loop was deleted during the turn and there is no item left to settle.
  if (!current) return succeeded ? 'backlog-empty' : undefined;
  return succeeded ? afterSuccess(current, item, now) : afterFailure(current, item, end, now);
}

/** During the turn the model, the user or a goal may have halted the loop, or chosen its next firing time. */
function afterSuccess(loop: Loop, item: LoopBacklogItem, now: number): string | undefined {
  // The loop was due when the turn began, so a firing time still ahead must have been set during
  // the turn.
  const chosenTime = loop.status === 'running' && (loop.nextFireAt ?? now) > now;
  // The current item is no longer pending, while items that the model enqueued during the turn
  // are, and they keep the loop going.
  const isLast = countBacklog(loop.id, 'pending') === 0;
  const repeats = isLast && (chosenTime || isRecurring(loop));
  // A stopped recurring loop gets its item back for a later resume, but after 'mission_complete'
  // the loop is done and so is the item.
  updateBacklogItem(item.id, repeats && loop.status !== 'done' ? PENDING_AGAIN : { status: 'done', finishedAt: now });

  const ending = isLast && !repeats ? 'backlog-empty' : checkCeilings(loop);
  if (ending) return endLoop(loop.id, ending);
  if (loop.status !== 'running') return loop.stopReason || loop.status;
  if (!chosenTime) fireAtCadence(loop, now);
  return undefined;
}

function afterFailure(loop: Loop, item: LoopBacklogItem, end: TurnEnd, now: number): string | undefined {
  if (!end.cutByQuit) updateBacklogItem(item.id, { status: 'error', result: end.error, finishedAt: now });
  // A quit is not the item's fault, so it is queued again without an error. A recurring loop needs
  // its only item back even after a failure, or the next tick would find nothing to do.
  if (end.cutByQuit || isRecurring(loop)) updateBacklogItem(item.id, PENDING_AGAIN);

  const ceiling = checkCeilings(loop);
  if (ceiling) return endLoop(loop.id, ceiling);
  fireAtCadence(loop, now);
  return undefined;
}

/** Such as "every five minutes, check the build". */
function isRecurring(loop: Loop): boolean {
  // Counts finished items too, so an interval loop over two items does not start repeating when it
  // reaches the second.
  return loop.mode === 'interval' && countBacklog(loop.id) === 1;
}

function fireAtCadence(loop: Loop, now: number): void {
  updateLoop(loop.id, { nextFireAt: computeNextFire(loop, now, readLoopConfig().minIntervalSeconds) });
}

function endLoop(id: string, reason: string): string {
  haltLoop(id, 'done', reason);
  return reason;
}
