/*
 * Exercises the chain in which a completed turn starts the next queued follow-up. The helpers
 * `end` and `dispatch` call each other: ending a turn dispatches the queue, and running a queued
 * turn ends it at once, so a single awaited call drains the queue. The tests then compare the
 * turns that ran, the stored messages and follow-ups, and the events pushed to the interface.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { chat, type SettledStatus, turn } from '#bridge';
import { turnRuntimeRegistry } from '../ledger/registry';
import type { TurnRuntime } from '../ledger/runtime';
import { finalizeTurn } from './finalize';
import { TEXT_MODEL, useTask, VISION_MODEL } from './fixtures/task';
import { dispatchNextQueuedFollowUp, type QueueDispatchRequest, type QueuedTurn } from './queue-dispatch';

const task = useTask();
let ran: QueuedTurn[];

beforeEach(() => {
  ran = [];
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/** Ends a turn, and resolves when all that this starts has run. Every queued turn completes. */
async function end(runtime: TurnRuntime, status: SettledStatus = 'completed', model = VISION_MODEL): Promise<void> {
  // Stays undefined when `finalizeTurn` does not dispatch the queue, and awaiting it then resolves
  // at once.
  let chain: Promise<void> | undefined;
  const dispatchQueue = (request: QueueDispatchRequest) => (chain = dispatch(request));
  finalizeTurn({ runtime, status, model, activeSkillIds: ['plan'], dispatchQueue });
  await chain;
}

function dispatch(request: QueueDispatchRequest): Promise<void> {
  return dispatchNextQueuedFollowUp(request, {
    settleTurn: (runtime, status) => finalizeTurn({ runtime, status }),
    // Returning the promise of `end` makes the dispatch of B wait for that of A, and so on to the
    // end of the queue.
    runTurn(queued) {
      ran.push(queued);
      return end(queued.runtime);
    },
  });
}

test('the queue runs in its order after a completed turn, and nothing gets in between', async () => {
  const [a, b] = [await task.queue('A'), await task.queue('B')];
  // Reversing the order of arrival shows that the stored order decides, not the time of queueing.
  await task.desktop.call(turn.reorderFollowups, { conversationId: task.id, orderedIds: [b.id, a.id] });
  // Neither a cancelled nor a failed turn starts the queue, so nothing has run after these two.
  await end(task.start(), 'cancelled');
  await end(task.start(), 'failed');
  expect(ran).toEqual([]);
  // Drops the events of the setup, so that the list of channels below starts with the turn ended
  // next.
  task.desktop.pushed.length = 0;

  const chain = end(task.start());
  // The promise is still pending, yet B's turn is already registered, so another turn cannot slip
  // in.
  expect(() => task.start()).toThrow('already has running turn');
  await chain;

  expect(task.texts()).toEqual(['B', 'A']);
  expect(ran[0]).toMatchObject({
    model: VISION_MODEL,
    activeSkillIds: ['plan'],
    promptBody: 'B',
    injectedUserMessage: { messageId: task.desktop.received(chat.onUserMessage)[0]?.message.id },
  });
  const oneTurn = ['chat:turn-started', 'chat:user-message', 'chat:turn-settled'];
  expect(task.desktop.pushed.map(({ channel }) => channel)).toEqual(['chat:turn-settled', ...oneTurn, ...oneTurn]);
  expect(task.statuses()).toEqual(['delivered', 'delivered']);
});

test('an image that the model cannot see fails its turn, and the rest waits', async () => {
  await task.queue([{ type: 'image', imageUrl: 'data:,' }]);
  await task.queue('B');

  // The image is refused for this model and its turn fails. A failed turn does not dispatch, which
  // is why B stays queued.
  await end(task.start(), 'completed', TEXT_MODEL);

  const rejectionMessage = 'This model does not support images. Choose a vision model or remove the images.';
  expect(task.followUps()).toMatchObject([{ status: 'rejected', rejectionMessage }, { status: 'queued' }]);
  // The first status belongs to the turn ended above, the second to the one opened for the image.
  expect(task.desktop.received(chat.onTurnSettled).map(({ status }) => status)).toEqual(['completed', 'failed']);
  expect([task.texts(), turnRuntimeRegistry.lookupActive(task.id)]).toEqual([[], null]);
});

test('an item for which no turn can be registered becomes a draft', async () => {
  await task.queue('A');
  // This turn is left running and occupies the task, so the direct dispatch below cannot register
  // another.
  task.start();
  await dispatch({ conversationId: task.id, model: VISION_MODEL });
  const rejectionMessage = 'Turn still running; queued follow-up was not started.';
  expect(task.followUps()).toMatchObject([{ status: 'rejected', rejectionMessage }]);
});
