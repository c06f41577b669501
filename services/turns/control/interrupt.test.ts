/*
 * Checks how stopping splits the end of a turn in two: it is settled at once, while its work may
 * run on and finalizes it again later. The tests play the part of that work by calling
 * `finalizeTurn` themselves. They cover one interrupt, stopping a whole task, the time limit on
 * waiting, and shutdown.
 */
import { setImmediate as nextTick } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { chat, type MessageDocument, turn } from '#bridge';
import { drainPendingDocuments, pushPendingDocument } from '#services/conversations';
import { turnRuntimeRegistry } from '../ledger/registry';
import { finalizeTurn } from './finalize';
import { useTask, VISION_MODEL } from './fixtures/task';
import { cancelChat, stopRunningTurn } from './interrupt';
import { emitTurnStarted } from './turn-state';

const task = useTask();
const { desktop } = task;

/**
 * Tells whether a promise is already resolved or gets there without waiting for timers: pending
 * promise callbacks run before setImmediate, so finished work wins the race.
 */
const hasEnded = (work: Promise<void>) => Promise.race([work.then(() => true), nextTick(false)]);

test('Stop settles the turn at once; the end of its work then disturbs neither the queue nor the next turn', async () => {
  const runtime = task.start();
  const { turnId, correlationId } = runtime;
  emitTurnStarted(runtime);
  await task.steer('steer');
  await task.queue('queued');
  const document = { name: 'plan.md' } as MessageDocument;
  pushPendingDocument(correlationId, document);
  const request = { conversationId: task.id, expectedTurnId: turnId };

  const result = await desktop.call(turn.interrupt, request);

  expect(result).toEqual({ turnId, status: 'cancelled', recoveredFollowUps: 1, persisted: true });
  expect(runtime.signal.reason).toBe('user-interrupt');
  // The documents outlive the interrupt, because the work still under way may yet save a message
  // that takes them.
  expect(drainPendingDocuments(correlationId)).toEqual([document]);
  expect(await desktop.call(turn.getState, task.id)).toMatchObject({
    activeTurn: null,
    lastOutcome: { turnId, status: 'cancelled' },
    orphaned: false,
    followUps: [{ recoveryReason: 'turn interrupted before pending Steering was delivered' }, { status: 'queued' }],
    revision: 3,
  });
  expect(task.turnEvents().at(-1)).toMatchObject({ type: 'turn.interrupted', entityId: turnId });
  expect(await desktop.ask(turn.interrupt, request)).toMatchObject({ error: 'There is no active turn to interrupt.' });

  const next = task.start();
  const dispatchQueue = vi.fn();
  // The check above emptied the list, so it is filled again to show that the end of the work drops
  // what is left.
  pushPendingDocument(correlationId, document);
  expect(await desktop.ask(turn.interrupt, request)).toMatchObject({ rejection: { activeTurnId: next.turnId } });
  // The old work reports completion with all that would move the queue on. The turn is already
  // settled, so this call only releases it.
  finalizeTurn({ runtime, status: 'completed', model: VISION_MODEL, dispatchQueue });

  expect(dispatchQueue).not.toHaveBeenCalled();
  expect(drainPendingDocuments(correlationId)).toBeUndefined();
  expect(desktop.received(chat.onTurnSettled)).toMatchObject([{ turnId, status: 'cancelled', revision: 2 }]);
  expect(await desktop.call(turn.getState, task.id)).toMatchObject({
    activeTurn: { turnId: next.turnId },
    lastOutcome: null,
  });
});

test('stopping a task waits for the work of all its turns, one that starts meanwhile included', async () => {
  const interrupted = task.start();
  // Settles the first turn but leaves its work unfinished, which lets the review start beside it.
  cancelChat(task.id);
  const review = task.start('review');

  const stopped = stopRunningTurn(task.id);
  // The review was aborted before the first await in `stopRunningTurn`. Its work ends here, but
  // that of the interrupted turn still holds up the stop.
  finalizeTurn({ runtime: review, status: 'cancelled' });
  expect([review.signal.aborted, await hasEnded(stopped)]).toEqual([true, false]);

  const late = task.start();
  finalizeTurn({ runtime: interrupted, status: 'cancelled' });
  // With the earlier work over, the loop goes round again, finds the late turn and cancels it.
  // Awaiting `hasEnded` first gives the loop time to do so before the status is read.
  expect([await hasEnded(stopped), late.status]).toEqual([false, 'cancelled']);

  finalizeTurn({ runtime: late, status: 'cancelled' });
  expect(await hasEnded(stopped)).toBe(true);
});

test('stopping a task gives up on work that does not end', async () => {
  // Only these two are faked, since `hasEnded` needs a real setImmediate.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  task.start();
  const stopped = stopRunningTurn(task.id);
  // The wait lasts 3000 ms: it is still pending at 2999 and over one millisecond later, though the
  // turn was never finalized.
  vi.advanceTimersByTime(2999);
  expect(await hasEnded(stopped)).toBe(false);
  vi.advanceTimersByTime(1);
  expect(await hasEnded(stopped)).toBe(true);
});

test('shutting down aborts the turns, refuses new ones and waits for their end', async () => {
  const runtime = task.start();
  // Shutdown aborts at once but resolves only when the work has finalized its turn.
  const drained = turnRuntimeRegistry.shutdown();
  expect([runtime.signal.aborted, await hasEnded(drained)]).toEqual([true, false]);
  finalizeTurn({ runtime, status: 'cancelled' });
  expect(await hasEnded(drained)).toBe(true);
  expect(() => task.start()).toThrow('turn-runtime: application is shutting down');
});
