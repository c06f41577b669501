/*
 * Runs the model's tools and the interface's handlers against the same task, to show where the two
 * agree and where they differ. Tools are called through `run` as the conversation `sender`,
 * handlers through the desktop fixture, which also collects the events pushed to the interface.
 * The tests cover steering and interrupting another task, session messages, the list of active
 * sessions and notifications.
 */
import { beforeEach, expect, test } from 'vitest';
import { type Fields, notifications, sessions, sessionsMessaging } from '#bridge';
import type { NativeTool } from '#services/base';
import { createConversation, setConversationArchived } from '#services/conversations';
import { useTask, VISION_MODEL } from './fixtures/task';
import { registerNotificationsHandlers, registerSessionsMessagingHandlers } from './handlers';
import { interruptTaskTool, pushNotificationTool, sendToSessionTool, sendToTaskTool } from './tools';

const task = useTask();
const { desktop } = task;

// The calls through `desktop` below are answered by these handlers.
beforeEach(() => {
  registerNotificationsHandlers();
  registerSessionsMessagingHandlers();
});

/**
 * Tools answer with JSON text, which is parsed here so that tests can compare objects. A refusal
 * surfaces as a rejected promise.
 */
const run = async (tool: NativeTool, args: Fields) =>
  JSON.parse((await tool.handler(args, { conversationId: 'sender' })) as string);

test('a model steers and interrupts another task; a refused steer is not queued', async () => {
  // The spaces around the id are deliberate: the receipt must name the trimmed id.
  const target = { targetTaskId: ` ${task.id} `, expectedTurnId: task.start().turnId };
  // The empty agent id stands for no target, as models tend to fill in optional arguments.
  const steer = { ...target, mode: 'steer', body: ' look ', clientUserMessageId: 'key', targetAgentRunId: '' };

  const receipt = await run(sendToTaskTool, steer);
  expect(receipt).toMatchObject({ targetConversationId: task.id, status: 'accepted', duplicate: false });
  // The same key gives the same receipt, marked as a duplicate. No second steer is made, so the
  // interrupt below recovers one.
  expect(await run(sendToTaskTool, steer)).toEqual({ ...receipt, duplicate: true });
  expect(await run(interruptTaskTool, target)).toMatchObject({ status: 'cancelled', recoveredFollowUps: 1 });

  // The turn is over by now. The first case needs a new key, because the old one would return the
  // earlier record before the turn is looked up. The others keep the key and fail earlier, on
  // their input.
  for (const [change, error] of [
    [{ clientUserMessageId: 'new' }, 'There is no active turn to steer.'],
    [{ expectedTurnId: '' }, 'Steer requires expectedTurnId'],
    [{ mode: 'queue' }, 'Queue cannot target an active turn'],
    [{ body: ' ' }, 'body is required'],
  ] as const) {
    await expect(run(sendToTaskTool, { ...steer, ...change })).rejects.toThrow(error);
  }
  // A single follow-up remains after all the attempts, so no refused steer was stored or queued
  // instead.
  expect(task.followUps()).toMatchObject([{ actor: 'model', sourceTaskId: 'sender', input: [{ text: 'look' }] }]);
});

test('a session message is queued, and announced only when the interface sent it', async () => {
  const note = { targetSessionId: task.id, body: ' note ' };
  expect(await run(sendToSessionTool, note)).toMatchObject({ sent: true, targetSessionId: task.id });
  const message = await desktop.call(sessionsMessaging.sendMessage, note);

  // The answer carries the body as it was sent, spaces included, and a null sender because none
  // was given.
  expect(message).toMatchObject({ ...note, fromSessionId: null });
  // Two messages were queued, but only the one sent through the handler is announced.
  expect(desktop.received(sessionsMessaging.onIncoming)).toEqual([message]);
  expect(task.statuses()).toEqual(['queued', 'queued']);
  await expect(run(sendToSessionTool, { ...note, targetSessionId: 'gone' })).rejects.toThrow(
    'target session not found',
  );
});

test('the active sessions leave out archived tasks', async () => {
  const newest = createConversation(VISION_MODEL).id;
  setConversationArchived(createConversation(VISION_MODEL).id, true);
  const ids = async (limit?: number) => (await desktop.call(sessions.listActive, limit)).map(({ id }) => id);
  // Without a limit both open tasks are listed, the newest first. A limit of 0 is raised to 1,
  // which leaves only the newest.
  expect([await ids(), await ids(0)]).toEqual([[newest, task.id], [newest]]);
});

test('a click on a notification shows the window and hands it the link', async () => {
  const request = { title: 'Done', body: 'All tests pass', deepLink: 'conversation:1' };
  // Hidden first, so that the window can be visible at the end only because of the click.
  desktop.windows.main()?.hide();
  expect(await run(pushNotificationTool, request)).toEqual({ shown: true });
  desktop.notifications.shown[0]?.click();

  expect(desktop.windows.main()?.isVisible()).toBe(true);
  expect(desktop.received(notifications.onClicked)).toEqual([request]);
  expect(await desktop.ask(notifications.push, { title: 'Done', body: '' })).toMatchObject({ error: 'body required' });
  // The same valid request now gets an answer with a reason instead of an error.
  desktop.notifications.supported = () => false;
  expect(await desktop.call(notifications.push, request)).toEqual({
    shown: false,
    reason: 'notifications unsupported',
  });
});
