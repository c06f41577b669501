/*
 * Runs whole iterations against a scripted provider and checks what they leave in the loop, the
 * backlog, the runs and the events. A case starts its loops, scripts the replies and then ticks,
 * since nothing runs before the tick. Cases that interfere with a turn keep the tick's promise,
 * wait until the turn has reached a known point, make their change and only then await the tick.
 * Time is world.now, moved by hand, except for the watchdog, which needs fake timers.
 */
import { existsSync, utimesSync } from 'node:fs';
import { describe, expect, test, vi } from 'vitest';
import { loops, tools } from '#bridge';
import { nativeTool, userDataPath } from '#services/base';
import { createConversation, deleteConversation, getMessages } from '#services/conversations';
import { listEvents } from '#services/event-log';
import { patchSettings } from '#services/settings';
import { maybeSpillToolResult, objectSchema, toolRegistry } from '#services/tools';
import { stopRunningTurn, turnRuntimeRegistry } from '#services/turns';
import { hold } from '#tests/provider';
import { HOUR, MINUTE, SECOND, useUnattendedWork } from '../fixtures/unattended';
import { listBacklog } from '../store/backlog';
import { getLoop } from '../store/loops';
import { listLoopRuns, sweepStaleIterationState } from '../store/runs';
import { getInFlightLoopWork, stopLoopController, tickLoops } from './controller';
import { abortAllLoopIterations, ITERATION_TIMEOUT_MS } from './turn';

const world = useUnattendedWork();
const { desktop, provider, startLoop } = world;
const { failed, stopped } = loops.onLoopEvent.events;

const FAILURE = { status: 400, message: 'No.' };
const complete = (result: string) => ({ call: 'loop_complete_task', args: { result } });
const control = (action: string, delaySeconds?: number) => ({ call: 'loop_control', args: { action, delaySeconds } });
const items = (id: string) => listBacklog(id).map(({ status }) => status);
const runs = (id: string) => listLoopRuns(id).map(({ status }) => status);
/**
 * Waits until the provider has received that many requests, which shows how far a turn has come.
 */
const asked = (times: number) => expect.poll(() => provider.chats).toHaveLength(times);

/**
 * Moves the clock before ticking, so a loop that fires within that span is due.
 */
async function tickAfter(ms: number): Promise<void> {
  world.now += ms;
  await tickLoops();
}

describe('the end of an iteration', () => {
  const going = (seconds: number) => ({ status: 'running', stopReason: null, seconds });
  const ended = (stopReason: string, status = 'done') => ({ status, stopReason, seconds: null });

  // Each row gives the mode, tasks, scripted replies, item states and the loop's end. A lone
  // interval item returns to pending after success, failure or a stop, but not after
  // 'mission_complete'. A failure in an autonomous loop comes round again after the 30-second
  // floor, since that mode wants no wait, while the other loops keep their 600 seconds. Choosing a
  // time 3600 seconds ahead keeps even the last self-paced item alive.
  test.each([
    ['self_paced', ['a'], [], ['done'], ended('backlog-empty')],
    ['self_paced', ['a'], [control('continue', 3600)], ['pending'], going(3600)],
    ['self_paced', ['a', 'b'], [], ['done', 'pending'], going(600)],
    ['self_paced', ['a', 'b'], [control('stop')], ['done', 'pending'], ended('model-stop', 'stopped')],
    ['autonomous', ['a', 'b'], [FAILURE], ['error', 'pending'], going(30)],
    ['autonomous', ['a'], [FAILURE], ['error'], going(30)],
    ['interval', ['a'], [], ['pending'], going(600)],
    ['interval', ['a'], [FAILURE], ['pending'], going(600)],
    ['interval', ['a'], [control('stop')], ['pending'], ended('model-stop', 'stopped')],
    ['interval', ['a'], [control('mission_complete')], ['done'], ended('mission-complete')],
  ] as const)('%s over %j, after %j', async (mode, tasks, replies, backlog, expected) => {
    const { id } = await startLoop({ mode, tasks: [...tasks], intervalSeconds: 600 });
    provider.script(...replies);
    await tickLoops();
    const { status, stopReason, nextFireAt, iteration } = getLoop(id)!;
    // A loop that has ended has no firing time, and the null passes through instead of turning
    // into a number.
    expect({ status, stopReason, seconds: nextFireAt && (nextFireAt - world.now) / SECOND }).toEqual(expected);
    expect([items(id), iteration]).toEqual([backlog, 1]);
    // The reason is pushed once, also when the model halted the loop itself during the turn.
    expect(desktop.received(stopped)).toEqual(stopReason ? [{ id, reason: stopReason }] : []);
  });

  test('an interval loop over several items ends with the last', async () => {
    const { id } = await startLoop({ mode: 'interval', tasks: ['a', 'b'] });
    await tickLoops();
    // Five minutes are the 300 seconds that computeNextFire takes for a loop without an interval.
    await tickAfter(5 * MINUTE);
    expect([items(id), getLoop(id)?.stopReason]).toEqual([['done', 'done'], 'backlog-empty']);
  });

  test('a failure is charged for its prompt, which can use up the budget', async () => {
    // Far below one prompt: its closing sentence alone has over 40 characters, and four characters
    // are counted as a token.
    patchSettings({ loopTokenBudget: 10 });
    const { id } = await startLoop({ tasks: ['a', 'b'] });
    provider.script(FAILURE);
    await tickLoops();
    // Nothing was answered, so the charge is the prompt's length divided by four, rounded up.
    const tokensUsed = Math.ceil(getMessages(world.task)[0]!.content.length / 4);
    expect(getLoop(id)).toMatchObject({ status: 'done', stopReason: 'token-budget', tokensUsed });
    expect(listLoopRuns(id)).toMatchObject([{ status: 'error', tokensUsed: null }]);
    expect(listEvents({ type: 'loop.iteration.error' })).toMatchObject([
      {
        severity: 'warning',
        payload: { iteration: 1, ran: true, stopped: true, error: expect.stringContaining('No.') },
      },
    ]);

    // A resume does not reset what was used. The next tick meets the ceiling before any turn
    // starts, so there is still just one run.
    await desktop.call(loops.resume, id);
    await tickLoops();
    expect([getLoop(id)?.stopReason, runs(id)]).toEqual(['token-budget', ['error']]);
  });

  test('a night of sleep is charged as one time-out, and what is due then runs once', async () => {
    const { id } = await startLoop({ mode: 'interval', tasks: ['a'] });
    // The clock jumps while the turn is running, as it would over a sleeping machine.
    provider.script(() => {
      world.now += 9 * HOUR;
      return 'Good morning.';
    });
    await tickLoops();
    // Uncapped, nine hours would be 32,400,000 ms and go past the default ceiling of 1,800,000 ms,
    // ending the loop.
    expect(getLoop(id)).toMatchObject({ status: 'running', activeMs: ITERATION_TIMEOUT_MS });
    // Missed firings are not made up, because the next time is counted from the end of the turn.
    // The further tick at the same moment finds nothing due.
    await tickAfter(9 * HOUR);
    await tickLoops();
    expect(runs(id)).toEqual(['done', 'done']);
  });
});

test('the prompt lists outcomes cut whole, and the lazy surface offers the tools that it asks for', async () => {
  patchSettings({ toolSurface: 'lazy' });
  await startLoop({ mode: 'autonomous', instruction: 'Tidy', tasks: ['a', 'b', 'c'] });
  // The emoji takes two UTF-16 units, so the text is 241 long and a plain cut at 240 would split
  // it. It is dropped whole, which leaves 239 characters.
  provider.script(complete(`${'x'.repeat(239)}😀`));
  // A minute exceeds the 30-second floor, so each tick finds the autonomous loop due and takes one
  // item.
  for (let tick = 0; tick < 3; tick++) await tickAfter(MINUTE);
  // The last finished item comes first, and b, which was never completed with a result, shows
  // '(done)'.
  expect(provider.chats.at(-1)?.messages.at(-1)?.content).toBe(
    [
      'Tidy',
      'Loop iteration 3. 0 task(s) remain in the backlog after this one.',
      `Already done (do NOT repeat):\n- b → (done)\n- a → ${'x'.repeat(239)}`,
      'Current task:\nc',
      'Complete this task, then call loop_complete_task with a one-line outcome. If you discover follow-up work, add it with loop_enqueue. When nothing worthwhile remains, call loop_control with action "mission_complete".',
    ].join('\n\n'),
  );
  // Looks at the first request, so the tools must be on offer without the model having asked for
  // them.
  expect(provider.chats[0]?.tools?.map((tool) => tool.function.name)).toEqual(
    expect.arrayContaining(['schedule_wakeup', 'loop_enqueue', 'loop_complete_task', 'loop_control']),
  );
});

// Outside an iteration the tools pick the newest active loop. Here the older one is running, and
// it must be the one paused even though its item is no longer in progress.
test('of two loops in a task the model steers its own, also after it has completed its item', async () => {
  const older = await startLoop({ tasks: ['a', 'b'] });
  const newer = await startLoop({ tasks: ['c'] });
  provider.script(complete('ok'), control('pause'));
  await tickLoops();
  expect([getLoop(older.id)?.status, getLoop(newer.id)?.status]).toEqual(['paused', 'running']);
  expect(listBacklog(older.id)[0]?.result).toBe('ok');
});

describe('a tick', () => {
  // A conversation of its own, so that a busy world.task does not hold this loop back as well.
  const loopOfOwnTask = () => startLoop({ conversationId: createConversation(provider.model).id, tasks: ['z'] });

  test('passes over a loop whose task is busy, which stays due', async () => {
    const waiting = await startLoop({ tasks: ['a'] });
    const other = await loopOfOwnTask();
    const release = world.occupy(world.task);
    await tickLoops();
    // The busy loop takes no slot, because the tick filters out loops that cannot run before it
    // applies its limit. Nothing was written to the busy conversation either.
    expect([runs(waiting.id), runs(other.id), getMessages(world.task)]).toEqual([[], ['done'], []]);
    release();
    await tickLoops();
    expect(runs(waiting.id)).toEqual(['done']);
  });

  test('that advances a loop clears old spilled results, at most once an hour', async () => {
    async function oldSpillOutlivesTick(ms: number): Promise<boolean> {
      // The low threshold forces the text into a file, whose times are then set back to the epoch
      // so that it counts as old.
      const { ref } = maybeSpillToolResult('x'.repeat(10_000), { threshold: 1 });
      const path = userDataPath('tool-results', `${ref}.txt`);
      utimesSync(path, 0, 0);
      await tickAfter(ms);
      return existsSync(path);
    }
    // No loop exists yet, so nothing is due and the tick does not clean.
    expect(await oldSpillOutlivesTick(0)).toBe(true);
    await startLoop({ mode: 'interval', tasks: ['a'] });
    expect(await oldSpillOutlivesTick(0)).toBe(false);
    // The loop advances again, but 50 minutes are under the throttle of one hour.
    expect(await oldSpillOutlivesTick(50 * MINUTE)).toBe(true);
    // Together with the 50 minutes before, exactly an hour has passed, and the throttle holds back
    // only what is less than that.
    expect(await oldSpillOutlivesTick(10 * MINUTE)).toBe(false);
  });

  // Each change happens while the first loop's turn is held. The second loop was already listed by
  // then, so only the checks repeated before each iteration can keep it from running.
  test.each<[string, (id: string) => unknown]>([
    ['the loop was stopped', (id) => desktop.call(loops.stop, id)],
    ['its task became busy', (id) => world.occupy(getLoop(id)!.conversationId)],
    ['loops were switched off', () => patchSettings({ loopsEnabled: false })],
    ['the controller was stopped', () => stopLoopController()],
  ])('does not go on to a listed loop when %s, and stays the work in flight', async (_, change) => {
    // Both loops have to be listed by the same tick, or the second would be left out by the limit
    // and the case would prove nothing.
    patchSettings({ loopMaxConcurrent: 2 });
    const [first, second] = [await loopOfOwnTask(), await loopOfOwnTask()];
    const pause = hold();
    provider.script([pause, 'Done.']);
    const tick = tickLoops();
    const work = getInFlightLoopWork();
    // A tick during another returns at once and leaves the running promise in place, so whoever
    // waits for the work in flight waits for the first tick.
    await tickAfter(MINUTE);
    expect([work !== null, getInFlightLoopWork() === work]).toEqual([true, true]);
    await change(second.id);
    pause.release();
    await tick;
    expect([runs(first.id), runs(second.id), getInFlightLoopWork()]).toEqual([['done'], [], null]);
  });
});

describe('an iteration that is cut short', () => {
  // A pause counts as a failure of the item, which is not tried again. A quit leaves the loop
  // running and the item pending, so the work can go on after a restart. The run is closed as an
  // error in both cases.
  test.each<[string, (id: string) => unknown, string, string[]]>([
    ['a pause drops its item', (id) => desktop.call(loops.pause, id), 'paused', ['error', 'pending']],
    ['a quit puts it back', abortAllLoopIterations, 'running', ['pending', 'pending']],
  ])('%s', async (_, cut, status, backlog) => {
    const { id } = await startLoop({ tasks: ['a', 'b'] });
    provider.script({ stall: true });
    const tick = tickLoops();
    // The turn must have reached the provider, or the cut would come before there was anything to
    // abort.
    await asked(1);
    await cut(id);
    await tick;
    expect([getLoop(id)?.status, items(id), runs(id)]).toEqual([status, backlog, ['error']]);
    expect(desktop.received(failed)).toEqual([{ id, iteration: 1, error: 'iteration aborted' }]);
    // The tick may end before the turn has fully wound down, so this is polled.
    await expect.poll(() => turnRuntimeRegistry.lookupActive(world.task)).toBeNull();
  });

  test('bears the deletion of its task', async () => {
    await startLoop({ tasks: ['a', 'b'] });
    provider.script({ stall: true });
    // The controller catches what an iteration throws and only logs it, so the log is the one
    // place where a failure would show.
    const logged = vi.spyOn(console, 'error');
    const tick = tickLoops();
    await asked(1);
    // Not awaited yet, so that the conversation is deleted while the turn is still ending and the
    // iteration finds its rows gone.
    const stopping = stopRunningTurn(world.task);
    deleteConversation(world.task);
    await Promise.all([stopping, tick]);
    expect(logged).not.toHaveBeenCalledWith('[loops] iteration failed:', expect.anything());
    expect(await desktop.call(loops.listLoops)).toEqual([]);
  });

  test('by a crash keeps a recurring loop alive, although the model had completed its item', async () => {
    const { id } = await startLoop({ mode: 'interval', tasks: ['a'] });
    const pause = hold();
    // The first reply completes the item through the tool, and the held second one keeps the turn
    // open afterwards.
    provider.script(complete('ok'), [pause, 'Done.']);
    const tick = tickLoops();
    // The second request goes out after the tool call was handled, so the item is already marked
    // done here.
    await asked(2);
    // Calls the startup sweep in mid-turn to stand for a crash. It has to queue the completed item
    // again, or the recurring loop would find an empty backlog and end.
    expect([sweepStaleIterationState(world.now), items(id)]).toEqual([{ items: 1, runs: 1 }, ['pending']]);
    pause.release();
    await tick;
  });

  test('by the watchdog withdraws its approval request and frees its task', async () => {
    // Only these two are faked, so ten minutes can pass at once while the clock stays with the
    // world.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { id } = await startLoop({ tasks: ['a', 'b'] });
    // This tool waits for an approval that nobody gives, which leaves the watchdog as the only way
    // out.
    provider.script({ call: 'automation_delete', args: { automation_id: 'x' } });
    const tick = tickLoops();
    await expect.poll(() => desktop.received(tools.onApprovalRequired)).toHaveLength(1);
    await vi.advanceTimersByTimeAsync(ITERATION_TIMEOUT_MS);
    await tick;
    expect(listBacklog(id)[0]).toMatchObject({ status: 'error', result: 'iteration timed out after 600000 ms' });
    expect([runs(id), desktop.received(failed)]).toEqual([['timeout'], [{ id, iteration: 1, error: 'timeout' }]]);
    await expect.poll(() => turnRuntimeRegistry.lookupActive(world.task)).toBeNull();
    // The request left open by the turn is resolved as well, so the user is not asked about a turn
    // that is over.
    expect(desktop.received(tools.onApprovalResolved)).toHaveLength(1);
  });

  test('is not waited for when its turn ignores the abort', async () => {
    const stuck = hold();
    const facts = { name: 'stuck', title: 'Stuck', description: '', inputSchema: objectSchema({}) };
    // Waits on the hold alone and takes no notice of an abort. It rejects once released, so the
    // late failure must not disturb the finished tick either.
    const work = vi.fn(() => stuck.wait.then(() => Promise.reject(new Error('Late'))));
    const { descriptor, handler } = nativeTool({ ...facts, risks: ['read'], requiresApproval: false }, work);
    toolRegistry.registerNative(descriptor, handler);
    // With room for two loops, the second run shows that the same tick moved on past the stuck
    // one.
    patchSettings({ loopMaxConcurrent: 2 });
    const first = await startLoop({ tasks: ['a'] });
    const second = await startLoop({ conversationId: createConversation(provider.model).id, tasks: ['b'] });
    provider.script({ call: 'stuck' });
    const tick = tickLoops();
    await expect.poll(() => work.mock.calls).toHaveLength(1);
    await desktop.call(loops.stop, first.id);
    // Resolves while the tool is still held, so the iteration ends with the abort and not with its
    // turn.
    await tick;
    expect([runs(first.id), runs(second.id)]).toEqual([['error'], ['done']]);
    stuck.release();
    // The conversation is free again only after the tool has let go, which is why this follows the
    // release.
    await expect.poll(() => turnRuntimeRegistry.lookupActive(world.task)).toBeNull();
  });
});
