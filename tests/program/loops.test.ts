/*
 * Runs the program under a clock that the test moves, against a scripted provider, and checks when
 * loops, wake-ups and automations fire. The test process and the program share one database: the
 * test writes rows and settings and reads runs directly, while the program does the timed work.
 * Time reaches the program as a start value in its environment and then as numbers sent over IPC.
 * Provider replies are scripted before the turn that uses them, so the number of requests also
 * shows that nothing ran twice.
 */
import { once } from 'node:events';
import { beforeEach, expect, test } from 'vitest';
import { automations, chat, loops } from '#bridge';
import { createConversation, createGoal, getMessages, updateConversationTitle } from '#services/conversations';
import { listEvents } from '#services/event-log';
import { patchSettings } from '#services/settings';
import { useDatabase } from '#tests/database';
import { runLauncher } from '#tests/launcher';
import { hold, useProvider } from '#tests/provider';
import { launchProgram } from '#tests/running';
import { listAutomationRuns } from '../../services/loops/automations/runs';
import { createAutomation, getAutomation } from '../../services/loops/automations/store';
import { bindAutomationToGoal, createGoalOwnedLoop } from '../../services/loops/goals/binding';
import { listBacklog } from '../../services/loops/store/backlog';
import { getLoop } from '../../services/loops/store/loops';
import { listLoopRuns } from '../../services/loops/store/runs';

const MOVED_CLOCK = new URL('../children/moved-clock.js', import.meta.url);

const desktop = useDatabase();
const provider = useProvider();
let task: string;

/** June 2026, in which the 5th is a Friday. */
const june = (day: number, time: string) => Date.parse(`2026-06-0${day}T${time}Z`);
/**
 * The newest run comes first, so a list of statuses is read from right to left.
 */
const runsOf = (loopId: string) => listLoopRuns(loopId).map(({ status }) => status);
const asked = (times: number) => expect.poll(() => provider.chats).toHaveLength(times);
const reminder = (cron: string) => ({ label: 'Reminder', prompt: 'Remind me', model: provider.model, cron });

/**
 * The clock module is preloaded through NODE_OPTIONS, so it is in place before the program's own
 * code runs. It moves the time of the program alone; the test process keeps the real one.
 */
async function launchAt(time: number) {
  const env = { TZ: 'UTC', START_TIME: String(time), NODE_OPTIONS: `--import=${MOVED_CLOCK}` };
  const program = await launchProgram({ userData: desktop.userData, env, ipc: true });
  async function tickAt(now: number): Promise<void> {
    // The listener is added in the same turn of the event loop as the send, so the answer cannot
    // arrive before it. Waiting for the answer keeps ticks from overlapping.
    program.child.send(now);
    await once(program.child, 'message');
  }
  /** Ticks at that time again and again, until what is read fulfils the assertion that follows. */
  const at = <Value>(now: number, read: () => Value) => expect.poll(() => tickAt(now).then(read));
  // One tick may come back before the work it set off has ended, which is why `at` repeats the
  // tick. The time stays the same meanwhile, so waiting longer never makes a later slot due.
  return { ...program, tickAt, at };
}

beforeEach(() => {
  patchSettings({ loopsEnabled: true });
  provider.otherwise('Done.');
  task = createConversation(provider.model).id;
});

// The database is read across three launches a minute or so apart. The first ends in a kill, the
// second in an orderly stop during a stalled request, and the third goes on to the ceiling.
test('a backlog is worked up to its ceiling, through a kill and a quit', async () => {
  patchSettings({ loopMaxIterations: 4 });
  // A completed task takes two requests: the first is answered by the tool call, the second by the
  // closing text. The two stalls in the script are for the runs that get cut off.
  const completing = [{ call: 'loop_complete_task', args: { result: 'ok' } }, 'Done.'];
  provider.script(...completing, { stall: true }, { stall: true }, ...completing, ...completing);
  updateConversationTitle(task, 'Chores');
  const first = await launchAt(june(1, '12:00'));
  await first.page.getByText('Chores').first().click();
  // The spread makes five tasks of one letter each, 'a' to 'e'.
  const { id } = await first.call(loops.create, { mode: 'autonomous', conversationId: task, tasks: [...'abcde'] });
  await first.at(june(1, '12:00'), () => runsOf(id)).toEqual(['done']);
  // Task a took requests 1 and 2, so the third is the first one for b, and it stalls. Of five
  // tasks one is done and one is current, which leaves the 3 named in the prompt.
  await first.at(june(1, '12:01'), () => provider.chats).toHaveLength(3);
  expect(provider.chats[2]?.messages.at(-1)?.content).toContain(
    'Loop iteration 2. 3 task(s) remain in the backlog after this one.\n\nAlready done (do NOT repeat):\n- a → ok\n\nCurrent task:\nb\n\nComplete this task, then call loop_complete_task with a one-line outcome.',
  );
  await first.page.getByText('Loop iteration 2.').first().waitFor();
  await first.kill();

  const second = await launchAt(june(1, '12:02'));
  await second.printed(/\[loops\] startup sweep: re-queued 1 stranded backlog item\(s\), closed 1 orphaned run\(s\)/g);
  // The fourth request meets the second stall, so the stop that follows interrupts a run that is
  // under way.
  await asked(4);
  expect(await second.stop()).toBe(0);
  expect(runsOf(id)).toEqual(['error', 'error', 'done']);

  const third = await launchAt(june(1, '12:03'));
  await expect.poll(() => runsOf(id)).toEqual(['done', 'error', 'error', 'done']);
  await third.at(june(1, '12:04'), () => getLoop(id)).toMatchObject({ status: 'done', stopReason: 'max-iterations' });
  // Tasks d and e stay pending: the ceiling ends the loop although the backlog is not empty.
  expect(listBacklog(id).map(({ status }) => status)).toEqual(['done', 'done', 'done', 'pending', 'pending']);
});

test("a recurring loop and wake-ups wait for the user's turn, and a goal's loop lets the model say goodbye", async () => {
  patchSettings({ defaultModel: 'deepseek-v4-pro' });
  const program = await launchAt(june(1, '12:00'));
  // The held reply keeps the user's turn open until the release, and `sending` is not awaited
  // before then, since it could not settle.
  const pause = hold();
  provider.script([pause, 'Hello.']);
  const sending = program.call(chat.send, { conversationId: task, model: provider.model, content: 'Hi' });
  await asked(1);
  const input = { conversationId: task, instruction: 'check the build', intervalSeconds: 300 };
  const { id } = await program.call(loops.create, { mode: 'interval', ...input });
  for (const prompt of ['One', 'Two', 'Three']) {
    await program.call(loops.schedule, { conversationId: task, delaySeconds: 0, prompt });
  }
  // Both the loop and the wake-ups were set up during the open turn. This tick must start none of
  // them, so there is no run and the conversation holds just the user's message.
  await program.tickAt(june(1, '12:02'));
  expect([runsOf(id), getMessages(task).length]).toEqual([[], 1]);
  pause.release();
  await sending;

  await program.at(june(1, '12:02'), () => runsOf(id)).toEqual(['done']);
  // One request for 'Hi', one for the three wake-ups together and one for the loop make three.
  expect(provider.chats).toHaveLength(3);
  // In the JSON text a line break is written as a backslash and an n, so the n in the pattern is
  // the end of that escape. No real line breaks are left, which lets the dots reach across
  // messages.
  expect(JSON.stringify(provider.chats[1]?.messages)).toMatch(/nOne.*nTwo.*nThree/);
  // The interval counts from the run at 12:02: 300 seconds later is 12:07, so half a minute
  // earlier nothing may start.
  await program.tickAt(june(1, '12:06:30'));
  expect(runsOf(id)).toHaveLength(1);
  await program.at(june(1, '12:07'), () => runsOf(id)).toEqual(['done', 'done']);
  await program.call(loops.stop, id);

  const goalId = createGoal(task, { title: 'Ship' }).id;
  // The 30th of February never comes, so this automation runs when it is asked to and not by
  // schedule.
  const automationId = createAutomation(reminder('0 0 30 2 *')).id;
  provider.script(
    { call: 'update_goal', args: { goal_id: goalId, action: 'complete', completion: 'Shipped' } },
    'Bye.',
  );
  const { loop } = createGoalOwnedLoop({ conversationId: task, goalId, mode: 'interval' });
  bindAutomationToGoal({ automationId, conversationId: task, goalId });
  // The goal's loop is created in the test process, whose clock is not moved, so its next time may
  // lie on either side of the June day. The later of the two makes the loop due without turning
  // the program's clock back.
  await program.at(Math.max(loop.nextFireAt!, june(1, '13:00')), () => runsOf(loop.id)).toEqual(['done']);
  expect([getMessages(task).at(-1)?.content, runsOf(id).length]).toEqual(['Bye.', 2]);
  expect([getLoop(loop.id)?.status, listBacklog(loop.id)[0]?.status]).toEqual(['done', 'done']);
  // Five turns have settled: the user's, the joint wake-up, two runs of the interval loop and the
  // run for the goal. The last one counts as completed although it closed its own goal.
  await expect
    .poll(async () => (await program.received(chat.onTurnSettled)).map(({ status }) => status))
    .toEqual(Array(5).fill('completed'));
  await program.call(automations.runNow, automationId);
  expect(getAutomation(automationId)?.lastResult).toBe(
    '[error] goal loop bridge: bound goal is completed; wake refused.',
  );
});

test('automations retry, catch up once after a night, and run once from the command line beside a start', async () => {
  const first = await launchAt(june(5, '08:00'));
  const weekdays = (await first.call(automations.create, { ...reminder('0 9 * * 1-5'), prompt: 'Fail' })).id;
  provider.when('Fail', { status: 400, message: 'No.' });
  // The second attempt comes one minute after the first, the third two minutes after the second.
  const attempts = ['09:00', '09:01', '09:03'].map((time) => june(5, time));
  for (const [index, time] of attempts.entries()) {
    // Five seconds early nothing may start. A run begun here would carry the wrong `startedAt` in
    // the comparison after the loop.
    await first.tickAt(time - 5000);
    await first.at(time, () => listEvents({ type: 'automation.failed' })).toHaveLength(index + 1);
  }
  // All three attempts keep the trigger key of the 09:00 slot, so retries belong to the slot that
  // failed and are not slots of their own.
  expect(listAutomationRuns(weekdays).reverse()).toMatchObject(
    attempts.map((startedAt) => ({ startedAt, status: 'failed', triggerKey: `schedule:${attempts[0]}` })),
  );
  // After the third failure no retry is left, and the next weekday after Friday the 5th is Monday
  // the 8th.
  expect(getAutomation(weekdays)).toMatchObject({ retryAt: null, nextRunAt: june(8, '09:00') });
  await first.tickAt(june(5, '22:10'));
  const halfHourly = (await first.call(automations.create, reminder('*/30 * * * *'))).id;
  await first.stop();

  const byHand = createAutomation({ ...reminder('0 0 30 2 *'), prompt: 'Slow' }).id;
  const pause = hold();
  provider.when('Slow', [pause, 'All green']);
  // Not awaited yet: the held reply keeps this run going while the windowed program starts beside
  // it. Its request is the fourth, after the three failed attempts.
  const headless = runLauncher(desktop.userData, ['run', '--automation', byHand, '--json']);
  // A whole start of the program lies before this call.
  await expect.poll(() => provider.chats, { timeout: 90_000 }).toHaveLength(4);

  const second = await launchAt(june(6, '07:10'));
  // Runs without an end time are dropped, so the poll waits for the work itself and not just for
  // its start.
  const completed = () => listAutomationRuns(halfHourly).flatMap((run) => (run.finishedAt ? run.scheduledAt : []));
  // From 22:30 to 07:00 eighteen half-hourly slots were missed. One run stands in for them, filed
  // under the earliest, and 07:30 is then met as usual.
  await second.at(june(6, '07:10'), completed).toEqual([june(5, '22:30')]);
  await second.at(june(6, '07:30'), completed).toEqual([june(6, '07:30'), june(5, '22:30')]);

  pause.release();
  const { status, stdout } = await headless;
  expect([status, JSON.parse(stdout)]).toMatchObject([
    0,
    { mode: 'automation', label: 'Reminder', lastResult: 'All green' },
  ]);
  // Three failures, one run by hand and two half-hourly runs make six requests. The start of the
  // second program neither repeated the run by hand nor added a record for it.
  expect([listAutomationRuns(byHand).length, provider.chats.length]).toEqual([1, 6]);
  const failing = await runLauncher(desktop.userData, ['run', '--automation', weekdays]);
  expect(failing).toMatchObject({
    status: 1,
    stdout: '',
    stderr: expect.stringMatching(/Error: \[error\] 400 No\.\n$/),
  });
});
