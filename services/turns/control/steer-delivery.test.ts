/*
 * Follows steers from submission to the end of their stay in a turn's inbox: delivered to the
 * model, rejected or recovered. Most tests start a turn, submit steers, call
 * `consumeSteersAtBoundary` and compare its counts with the stored texts and statuses. Real
 * temporary files stand behind the local images, and refused database updates show what remains
 * when storing fails.
 */
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { chat, type InputItem } from '#bridge';
import type { ApiMessage } from '#services/providers';
import { tempFolder } from '#tests/temp';
import { subscribeTaskChanges } from '../async-events/task-changes';
import { refuseUpdates, TEXT_MODEL, useTask, VISION_MODEL } from './fixtures/task';
import { consumeSteersAtBoundary, recoverTargetSteers } from './steer-delivery';

const task = useTask();

/**
 * Truncating to a larger size pads the file with zero bytes, so a test can have a file above the
 * limit without building its content in memory. The default of 3 leaves `abc` as it is.
 */
function localImage(name: string, sizeBytes = 3): InputItem {
  const path = join(tempFolder(), name);
  writeFileSync(path, 'abc');
  truncateSync(path, sizeBytes);
  return { type: 'localImage', path };
}

test('steers are stored and sent in order, also one that arrives while an image loads', async () => {
  const runtime = task.start();
  // A steer for an agent that the turn does not know would be refused on submission.
  runtime.registerSteerableAgent('child');
  const pasted: InputItem = { type: 'image', imageUrl: 'data:image/gif;base64,AA==', width: 1 };
  const first = await task.steer([{ type: 'text', text: 'use bash' }, localImage('Shot.PNG'), pasted]);
  await task.steer('for the child', 'child');
  await task.steer('second');
  const messages: ApiMessage[] = [];

  // Not awaited on purpose: the first steer is still loading its image when the third one is
  // submitted.
  const delivery = consumeSteersAtBoundary(runtime, messages, VISION_MODEL);
  await task.steer('third');
  expect(messages).toEqual([]);

  // The three are the first, second and third steer. The one for the child is not counted, as the
  // call takes only steers without a target agent.
  expect(await delivery).toEqual({ delivered: 3, rejected: 0 });
  expect(task.texts()).toEqual(['use bash\n\n[Local image: Shot.PNG]\n\n[Image: image]', 'second', 'third']);
  expect(messages.map(({ content }) => content)).toEqual([
    [
      { type: 'text', text: 'use bash' },
      { type: 'image_url', image_url: { url: 'data:image/png;base64,YWJj', detail: 'auto' } },
      { type: 'image_url', image_url: { url: pasted.imageUrl, detail: 'auto' } },
    ],
    [{ type: 'text', text: 'second' }],
    [{ type: 'text', text: 'third' }],
  ]);
  const [announced] = task.desktop.received(chat.onUserMessage);
  expect(announced).toMatchObject({ followUpId: first.id, turnId: runtime.turnId, targetAgentRunId: null });
  // The pasted image's URL and the local file's path are gone, while name, type and size were
  // filled in from the file.
  expect(announced?.inputMetadata).toEqual([
    { type: 'text' },
    { type: 'localImage', name: 'Shot.PNG', mimeType: 'image/png', sizeBytes: 3 },
    { type: 'image', width: 1 },
  ]);
  // The turn's events must not carry the user's text, file names or image data.
  expect(JSON.stringify(task.turnEvents())).not.toMatch(/use bash|Shot|base64/);

  // The child's steer was still waiting in the inbox, so it can be given back.
  expect(recoverTargetSteers(runtime, 'child', 'child failed')).toBe(1);
  // Statuses follow the order of submission, so the child's steer comes second.
  expect(task.statuses()).toEqual(['delivered', 'recovered', 'delivered', 'delivered']);
});

// The last size is one byte over the limit of 100 * 1024 * 1024 = 104,857,600. Each case fails at
// a different check in preparing the image.
test.each([
  ['This model does not support images. Choose a vision model or remove the images.', TEXT_MODEL, 'a.png', 3],
  ['localImage requires an image MIME type or recognized image extension', VISION_MODEL, 'a.txt', 3],
  ['localImage exceeds the 100 MB input limit', VISION_MODEL, 'a.png', 104_857_601],
])('a steer becomes a draft and the next is delivered: %s', async (rejectionMessage, model, name, size) => {
  const runtime = task.start();
  await task.steer([localImage(name, size)]);
  await task.steer('next');

  // A rejected steer leaves the inbox, so the loop goes on to the next instead of stopping or
  // repeating.
  expect(await consumeSteersAtBoundary(runtime, [], model)).toEqual({ delivered: 1, rejected: 1 });
  expect(task.followUps()[0]).toMatchObject({ status: 'rejected', rejectionReason: 'invalidInput', rejectionMessage });
  expect(task.texts()).toEqual(['next']);
});

test('a steer that cannot be stored leaves no message, and stays in the inbox until it can be rejected', async () => {
  const runtime = task.start();
  const steers = [await task.steer('one'), await task.steer('two')];
  const messages: ApiMessage[] = [];

  // Refuses every update of the table, so the delivery fails and so does the rejection that should
  // follow it. That second error reaches the caller.
  const allow = refuseUpdates('turn_followups');
  await expect(consumeSteersAtBoundary(runtime, messages, VISION_MODEL)).rejects.toThrow('disk is full');
  // A steer is removed only after its new status is stored, so both are still there, in order.
  expect(runtime.pendingSteers.map(({ followUpId }) => followUpId)).toEqual(steers.map(({ id }) => id));
  allow();

  // Now only the change to delivered is refused. The message saved in the same transaction is
  // rolled back, and the rejection can be stored.
  refuseUpdates('turn_followups', "NEW.status = 'delivered'");
  expect(await consumeSteersAtBoundary(runtime, messages, VISION_MODEL)).toEqual({ delivered: 0, rejected: 2 });
  expect([messages, task.texts()]).toEqual([[], []]);
});

test('a failing listener of task changes does not cost a steer', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const heard = vi.fn();
  // This listener throws and is subscribed first, so the second is reached only if the failure is
  // contained.
  subscribeTaskChanges(() => expect.fail('listener'));
  subscribeTaskChanges(heard);
  const runtime = task.start();
  const { id } = await task.steer('once');

  await consumeSteersAtBoundary(runtime, [], VISION_MODEL);

  expect(heard).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ kind: 'steer', entityId: id }));
  expect([task.statuses(), task.texts()]).toEqual([['delivered'], ['once']]);
});
