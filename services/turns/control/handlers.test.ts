/*
 * Exercises the turn-control channels from the request to the stored follow-up, the running turn's
 * pending steers and the logged events. The shared `task` fixture starts turns and reads back what
 * was stored and logged. `desktop.ask` yields the whole answer, refusals included, whereas
 * `desktop.call` yields the data of a successful one. Turns are ended through `finalizeTurn`, as
 * real work would do.
 */
import { expect, test } from 'vitest';
import { type FollowUp, type IpcResult, turn } from '#bridge';
import { createConversation } from '#services/conversations';
import { finalizeTurn } from './finalize';
import { useTask, VISION_MODEL } from './fixtures/task';
import { consumeSteersAtBoundary } from './steer-delivery';

const task = useTask();
const { desktop } = task;

const ref = ({ conversationId, id }: FollowUp) => ({ conversationId, followUpId: id });
/**
 * An answer that failed without a rejection gives undefined, so a plain error cannot pass for an
 * expected reason.
 */
const reasonOf = async (answer: Promise<IpcResult>) => {
  const result = await answer;
  return result.success ? 'success' : result.rejection?.reason;
};

// Each request below meets a different obstacle, and the log must list the seven refusals in the
// order of the requests.
test('a steer is refused, logged and not stored unless its turn and its target can take it', async () => {
  const steer = (expectedTurnId: string, targetAgentRunId?: string) =>
    desktop.ask(turn.steer, task.submission('text', { expectedTurnId, targetAgentRunId }));

  const message = 'There is no active turn to steer.';
  const rejection = { reason: 'noActiveTurn', message, expectedTurnId: 'gone' };
  expect(await steer('gone')).toEqual({ success: false, error: message, rejection });
  // A review is a running turn that takes no steers. Once it has ended and another turn runs, its
  // id gives a mismatch instead.
  const review = task.start('review');
  await steer(review.turnId);
  finalizeTurn({ runtime: review, status: 'completed' });
  const runtime = task.start();
  // Registering and then unregistering makes 'ended' a target the turn knows but can no longer
  // steer; 'stranger' was never registered and so is not found.
  runtime.registerSteerableAgent('ended');
  runtime.unregisterSteerableAgent('ended');
  await steer(review.turnId);
  await steer(runtime.turnId, 'stranger');
  await steer(runtime.turnId, 'ended');
  // No expectedTurnId is given here, and a steer cannot do without one.
  await desktop.ask(turn.steer, task.submission('meant for the queue'));
  await desktop.ask(turn.steer, null as never);

  expect(task.turnEvents().map(({ payload }) => payload.rejectionReason)).toEqual([
    'noActiveTurn',
    'nonSteerableTurn',
    'turnMismatch',
    'targetNotFound',
    'targetNotSteerable',
    'invalidInput',
    'invalidInput',
  ]);
  expect([task.followUps(), runtime.pendingSteers]).toEqual([[], []]);
});

test('a retry answers the first follow-up, even after its turn; another request under its key is refused', async () => {
  const runtime = task.start();
  const more = { expectedTurnId: runtime.turnId, clientUserMessageId: 'key' };
  const request = task.submission([{ type: 'image', imageUrl: 'url', name: 'a', width: 1 }], more);
  const { followUp } = await desktop.call(turn.steer, request);
  // The steer was never consumed, so ending the turn recovers it and writes the reason that the
  // retry must bring back.
  finalizeTurn({ runtime, status: 'failed' });

  // The same image with its keys in another order still counts as the same request.
  const reordered = task.submission([{ width: 1, name: 'a', imageUrl: 'url', type: 'image' }], more);
  expect(await desktop.call(turn.steer, reordered)).toMatchObject({
    duplicate: true,
    followUp: { id: followUp.id, recoveryReason: 'turn settled as failed before pending Steering was delivered' },
  });
  // The key alone does not make a retry: a changed actor or a changed text under it is refused.
  expect(await reasonOf(desktop.ask(turn.steer, { ...request, actor: 'model' }))).toBe('duplicateClientMessage');
  expect(await reasonOf(desktop.ask(turn.steer, task.submission('other', more)))).toBe('duplicateClientMessage');
});

// In the second case items 1 to 4 are deleted, which leaves positions 0 and 5; after the reorder
// they must be 0 and 1.
test.each([
  ['three in a row', 3, [0, 1, 2]],
  ['two with a gap between them', 6, [0, 5]],
])('reversing queued items gives positions from 0: %s', async (_, count, kept) => {
  const ids: string[] = [];
  for (let i = 0; i < count; i++) await task.queue(`item ${i}`);
  for (const [position, followUp] of task.followUps().entries()) {
    // Adding at the front leaves `ids` in reverse queue order, ready to be sent as the new order.
    if (kept.includes(position)) ids.unshift(followUp.id);
    else await desktop.call(turn.deleteFollowup, ref(followUp));
  }
  const reorder = (orderedIds: string[]) => desktop.ask(turn.reorderFollowups, { conversationId: task.id, orderedIds });

  // The wrong orders are one with an id missing, one with an id twice and one with an unknown id.
  // From [c, b, a] they are [b, a], [b, b, a] and [stranger, b, a].
  for (const wrong of [ids.slice(1), ids.with(0, ids[1]!), ids.with(0, 'stranger')]) {
    expect(await reasonOf(reorder(wrong))).toBe('positionConflict');
  }
  expect(await reorder(ids)).toMatchObject({ data: ids.map((id, position) => ({ id, position })) });
});

test('a queued item can be edited and sent now, and is then out of the hands of its sender', async () => {
  const runtime = task.start();
  const queued = await task.queue('draft');
  const { input } = task.submission('edited');
  const sendNow = { ...ref(queued), expectedTurnId: runtime.turnId };
  // The other conversation exists, but the item is not its own; the refusal is the same as for an
  // item that is gone.
  const foreign = { ...ref(queued), conversationId: createConversation(VISION_MODEL).id };

  expect(await reasonOf(desktop.ask(turn.deleteFollowup, foreign))).toBe('staleFollowUp');
  await desktop.call(turn.updateFollowup, { ...ref(queued), input });
  expect(await desktop.call(turn.sendFollowupNow, sendNow)).toMatchObject({
    status: 'accepted',
    deliveryMode: 'queue',
    turnId: runtime.turnId,
  });

  // The turn receives the edited input, not the draft. Sending now leaves the delivery mode at
  // 'queue', so only the event's action tells how the item got there.
  expect(runtime.pendingSteers).toMatchObject([{ followUpId: queued.id, input }]);
  expect(task.turnEvents().at(-1)?.payload).toMatchObject({ previousStatus: 'queued', action: 'send-now' });
  expect(await reasonOf(desktop.ask(turn.sendFollowupNow, sendNow))).toBe('staleFollowUp');
  expect(await reasonOf(desktop.ask(turn.updateFollowup, { ...ref(queued), input }))).toBe('staleFollowUp');
  // Deleting has no status check of its own, so the message comes from the ledger's refused
  // transition.
  expect(await desktop.ask(turn.deleteFollowup, ref(queued))).toMatchObject({
    error: 'turn-control-store: invalid follow-up transition accepted -> deleted',
  });
});

test('a queued item that the turn does not take becomes a draft', async () => {
  const { turnId } = task.start();
  // No such agent is registered with the turn, so the handover fails after the item has already
  // been marked accepted.
  const queued = await task.queue('text', { targetAgentRunId: 'ended long ago' });
  const answer = desktop.ask(turn.sendFollowupNow, { ...ref(queued), expectedTurnId: turnId });
  // The answer is awaited first in the array, so the statuses are read after the refusal was
  // stored.
  expect([await reasonOf(answer), task.statuses()]).toEqual(['turnNotRunning', ['rejected']]);
});

test('a snapshot carries the images of drafts, but not those that are spent', async () => {
  const runtime = task.start();
  const image = { type: 'image', imageUrl: 'data:image/png;base64,AA==', name: 'plan.png' } as const;
  const text = { type: 'text', text: 'see "this"' } as const;
  await task.steer([image, text]);
  // Delivers the first steer. The second comes after this boundary, so the end of the turn
  // recovers it.
  await consumeSteersAtBoundary(runtime, [], VISION_MODEL);
  await task.steer([image]);
  finalizeTurn({ runtime, status: 'completed' });

  // The delivered image keeps its name but has its data replaced by an empty data URL; the
  // recovered one keeps its data, because it can still be sent.
  expect((await desktop.call(turn.getState, task.id)).followUps).toMatchObject([
    { status: 'delivered', input: [{ ...image, imageUrl: 'data:,' }, text] },
    { status: 'recovered', input: [image] },
  ]);
});
