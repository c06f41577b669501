/*
 * Follows wake-ups from scheduling to the turn that answers them, with the database, desktop and
 * provider of a shared fixture. The tests call tick themselves: it fires what is due and then
 * waits for the queued turns. They move world.now to make wake-ups due, and keep a task busy with
 * world.occupy until they call the function it returns.
 */
import { expect, test, vi } from 'vitest';
import { type LoopWakeupInput, loops, tools, unexposed } from '#bridge';
import { createConversation, getMessages } from '#services/conversations';
import { getDb } from '#services/db';
import { patchSettings } from '#services/settings';
import { stopRunningTurn, turnRuntimeRegistry } from '#services/turns';
import { hold } from '#tests/provider';
import { MINUTE, useUnattendedWork } from '../fixtures/unattended';
import { getInFlightWakeupWork } from './turn-queue';
import { fireDueWakeups, listWakeups, scheduleWakeup } from './wakeups';

const world = useUnattendedWork();
const { desktop, provider } = world;

const newTask = () => createConversation(provider.model).id;
/**
 * A delay of 0 is due at once, since a wake-up fires when its time is equal to now.
 */
const schedule = (more?: Partial<LoopWakeupInput>) =>
  scheduleWakeup({ conversationId: world.task, delaySeconds: 0, prompt: 'Look', ...more });
const contents = (task: string) => getMessages(task).map(({ content }) => content);

async function tick(): Promise<string[]> {
  const fired = fireDueWakeups();
  // Must come after the firing, which is what starts the queue; before it there would be no work
  // to wait for.
  await getInFlightWakeupWork();
  return fired.map(({ prompt }) => prompt);
}

test('scheduling is refused for a bad input, an eleventh wake-up, and with loops off', async () => {
  expect(() => schedule({ conversationId: '' })).toThrow('conversationId required');
  expect(() => schedule({ conversationId: 'unknown' })).toThrow('conversation not found');
  expect(() => schedule({ delaySeconds: '5' as never })).toThrow('delaySeconds must be a non-negative number');
  expect(() => schedule({ prompt: '' })).toThrow('prompt required');
  // The index serves as the delay, so the ten are due 0 to 9 seconds from now. The refused calls
  // above stored nothing and take up no place.
  const [first] = Array.from({ length: 10 }, (_, delaySeconds) => schedule({ delaySeconds }));
  expect(schedule).toThrow('This conversation already has 10 pending wake-ups (max 10). Cancel one first.');

  patchSettings({ loopsEnabled: false });
  expect(schedule).toThrow('Loops are disabled. Enable them in Settings → Loops to schedule wake-ups.');
  expect(await tick()).toEqual([]);
  // Cancelling works with loops off too. The second call finds the wake-up no longer pending.
  expect(await desktop.call(loops.cancel, first!.id)).toEqual({ cancelled: true });
  expect(await desktop.call(loops.cancel, first!.id)).toEqual({ cancelled: false });
  expect(await desktop.call(loops.list, { limit: 1 })).toMatchObject([{ id: first!.id, status: 'cancelled' }]);
  expect(await desktop.call(loops.list, { limit: 1, newestFirst: true })).toMatchObject([{ fireAt: world.now + 9000 }]);
});

test('of sixty that are due, fifty fire in one tick and ten in the next, by due time', async () => {
  const tasks = Array.from({ length: 6 }, newTask);
  const prompts = Array.from({ length: 60 }, (_, n) => `Look ${n}`);
  // Scheduled from the latest to the earliest, so that order of insertion cannot pass for order of
  // due time. Six tasks with ten each just reach the limit per conversation.
  for (let n = 59; n >= 0; n--) schedule({ conversationId: tasks[n % 6], delaySeconds: n, prompt: prompts[n] });
  world.now += MINUTE;
  expect([await tick(), await tick()]).toEqual([prompts.slice(0, 50), prompts.slice(50)]);
  // Both ticks touch all six tasks, and each task gets one turn per tick: 6 + 6.
  expect(provider.chats).toHaveLength(12);
});

test('those of a busy task wait, and one turn then answers them all', async () => {
  const release = world.occupy(world.task);
  await world.tool('schedule_wakeup', { delaySeconds: 0, prompt: 'One', reason: ' two\nlines ' });
  schedule({ prompt: 'Two', reason: ' ' });
  schedule({ prompt: 'Three' });
  expect(await tick()).toEqual([]);
  release();
  await tick();
  expect(contents(world.task)).toEqual([
    '[scheduled wake-up] two lines\n\nOne',
    '[scheduled wake-up]\n\nTwo',
    '[scheduled wake-up]\n\nThree',
    'Done.',
  ]);
  // In the JSON text a line break is a backslash and an n, so nOne matches the end of the break
  // before One. One chat holds all three prompts.
  expect(provider.chats.map(({ messages }) => JSON.stringify(messages))).toEqual([
    expect.stringMatching(/nOne.*nTwo.*nThree/),
  ]);
  expect(desktop.received(loops.onFired)).toHaveLength(3);
});

test('a task that became busy in the queue gets its turn at a later tick', async () => {
  const second = newTask();
  const pause = hold();
  provider.script([pause, 'Done.']);
  schedule();
  schedule({ conversationId: second });
  // Not awaited: both wake-ups fire here, but the first task's turn hangs on the pause, so the
  // second is still in the queue when it is made busy.
  const first = tick();
  const release = world.occupy(second);
  pause.release();
  await first;
  // Its wake-up message is stored, but no answer has come yet.
  expect(contents(second)).toHaveLength(1);
  release();
  // Nothing new is due; the tick only starts what was left in the queue.
  await tick();
  expect(contents(second).at(-1)).toBe('Done.');
});

test('an unanswered approval holds the other tasks back for ten minutes only, and goes on waiting', async () => {
  // Just the timeouts are faked, so the ten minutes can be skipped while all else runs on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const second = newTask();
  provider.script({ call: 'automation_delete', args: { automation_id: 'x' } });
  schedule();
  schedule({ conversationId: second });
  const work = tick();
  await expect.poll(() => desktop.received(tools.onApprovalRequired)).toHaveLength(1);
  expect(turnRuntimeRegistry.lookupActive(second)).toBeNull();
  vi.advanceTimersByTime(10 * MINUTE);
  await work;
  expect(contents(second).at(-1)).toBe('Done.');
  // The limit ends the queue's waiting, not the turn, which must therefore be stopped by hand
  // below.
  expect(turnRuntimeRegistry.lookupActive(world.task)?.signal.aborted).toBe(false);
  await stopRunningTurn(world.task);
});

test('one whose message cannot be stored fails alone', async () => {
  const { id } = schedule({ conversationId: newTask() });
  // Without a WHERE this changes every row, so it has to run before the second wake-up is
  // scheduled.
  getDb().prepare("UPDATE loop_wakeups SET conversation_id = 'gone'").run();
  schedule();
  expect(await tick()).toEqual(['Look']);
  // Both have the same due time, so the order of insertion puts the failed one first.
  expect(listWakeups().map(({ status }) => status)).toEqual(['error', 'fired']);
  expect(desktop.received(unexposed.onWakeupError)).toMatchObject([{ id }]);
});
