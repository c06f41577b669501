/*
 * Drives the loop requests and the model's loop tools against a shared test world, then checks
 * their answers and the stored loops and backlog. The world holds the clock, so firing times can
 * be compared exactly with world.now. Cases start loops, tick where an item has to run or must
 * not, and steer the loops as the user through desktop.call or as the model through tool.
 */
import { expect, test } from 'vitest';
import { type LoopInput, loops } from '#bridge';
import { createConversation, getConversation, listConversations } from '#services/conversations';
import { patchSettings, updateSettings } from '#services/settings';
import { SECOND, useUnattendedWork } from './fixtures/unattended';
import { tickLoops } from './runner/controller';
import { listBacklog } from './store/backlog';
import { getLoop } from './store/loops';

const world = useUnattendedWork();
const { desktop, startLoop, tool } = world;

test("a new loop takes its task's model or the default one, and the ceilings of the settings", async () => {
  // Zero is kept and means no ceiling, because checkCeilings ignores a ceiling that is not above
  // zero. The text '9' and the negative budget give way to the defaults, 1,800,000 ms and 500,000
  // tokens.
  updateSettings((stored) => ({ ...stored, loopMaxIterations: 0, loopMaxWallclockMs: '9', loopTokenBudget: -1 }));
  const conversationId = createConversation('other').id;
  // NaN is not finite, so the interval is stored as null. With no tasks given, the trimmed
  // instruction becomes the single backlog item.
  const loop = await startLoop({ conversationId, instruction: ' Check ', intervalSeconds: Number.NaN });
  expect(loop).toMatchObject({ conversationId, model: 'other', intervalSeconds: null, nextFireAt: world.now });
  expect(loop).toMatchObject({ maxIterations: 0, maxWallclockMs: 1_800_000, tokenBudget: 500_000 });
  expect(listBacklog(loop.id)).toMatchObject([{ task: 'Check', status: 'pending' }]);

  // An unknown conversation is no error: the loop gets a new one with the default model.
  const alone = await startLoop({ conversationId: 'unknown', tasks: ['a'] });
  expect([alone.model, getConversation(alone.conversationId)?.model]).toEqual(['scripted', 'scripted']);
  expect(await desktop.call(loops.listLoops, { status: ['running'] })).toEqual([alone, loop]);
  expect(await desktop.call(loops.listLoops, { conversationId })).toEqual([loop]);
  // A limit of 0 still yields one loop, the newest.
  expect(await desktop.call(loops.listLoops, { limit: 0 })).toEqual([alone]);
  // An empty status list matches no loop, whereas leaving the status out does not filter.
  expect(await desktop.call(loops.listLoops, { status: [] })).toEqual([]);
});

test('a refused request leaves nothing behind, and with loops off a loop can still be stopped', async () => {
  await expect(startLoop({ mode: 'self-paced' as LoopInput['mode'] })).rejects.toThrow('invalid loop mode');
  // Without a conversation id a loop gets a new conversation, so the count below shows that the
  // refusal comes before anything is written.
  await expect(startLoop({ conversationId: undefined, tasks: [' '] })).rejects.toThrow(
    'a loop needs at least one task',
  );
  await expect(desktop.call(loops.enqueue, 'unknown', ['a'])).rejects.toThrow('loop not found');
  expect(listConversations()).toHaveLength(1);

  const { id } = await startLoop({ tasks: ['a'] });
  patchSettings({ loopsEnabled: false });
  // With loops off the tick returns before it looks for due loops, which is why the iteration is
  // still 0 at the stop.
  await tickLoops();
  await expect(startLoop({ tasks: ['a'] })).rejects.toThrow('Loops are disabled. Enable them in Settings → Loops.');
  await expect(desktop.call(loops.resume, id)).rejects.toThrow('Loops are disabled.');
  expect(await desktop.call(loops.stop, id, '')).toMatchObject({ stopReason: 'user-stop', iteration: 0 });
  patchSettings({ loopsEnabled: true });
  expect(await desktop.call(loops.resume, id)).toMatchObject({ stopReason: null, nextFireAt: world.now });
});

test('a reorder numbers the pending items afresh, and a tie with a finished one goes by insertion', async () => {
  const { id } = await startLoop({ tasks: ['done', ' a ', '', 'b', 'c'] });
  await tickLoops();
  // Skips b, which the reorder below leaves unnamed.
  const [done, a, , c] = listBacklog(id).map((item) => item.id);
  // Unknown, finished and repeated ids are passed over: c takes 0, a takes 1, and the unnamed b
  // follows with 2. The finished item keeps its own 0 and precedes c, having been inserted first.
  await desktop.call(loops.reorderBacklog, id, [c!, 'unknown', done!, c!, a!]);
  await desktop.call(loops.enqueue, id, ['d']);
  const backlog = await desktop.call(loops.listBacklog, id);
  expect(backlog.map(({ position, task }) => `${position} ${task}`)).toEqual(['0 done', '0 c', '1 a', '2 b', '3 d']);

  expect(await desktop.call(loops.deleteLoop, id)).toEqual({ deleted: true });
  expect([listBacklog(id), await desktop.call(loops.listRuns, id)]).toEqual([[], []]);
});

test('the loop tools grow and steer the newest active loop, within the floor of the settings', async () => {
  const refusal = (error: string) => ({ ok: false, error });
  const secondsAhead = async (delaySeconds?: number) =>
    ((await tool('loop_control', { action: 'continue', delaySeconds })).nextFireAt - world.now) / SECOND;
  expect(await tool('loop_enqueue', { tasks: ['x'] })).toEqual(refusal('no active loop for this conversation'));

  await startLoop({ tasks: ['older'] });
  const { id } = await startLoop({ tasks: ['newer'] });
  // The item 'newer' holds position 0, so x and y get 1 and 2, and the blank text takes no
  // position.
  expect(await tool('loop_enqueue', { tasks: ['x', ' ', 'y'] })).toEqual({ ok: true, enqueued: 2, positions: [1, 2] });
  expect(await tool('loop_enqueue', { tasks: [' '] })).toEqual(refusal('no non-empty tasks provided'));
  // No tick has run yet, so no item has been put in progress.
  expect(await tool('loop_complete_task', { result: 'ok' })).toEqual(refusal('no task is currently in progress'));
  // A missing delay and one of 5 seconds both come out at the floor of 30, while 90.6 is rounded
  // to 91.
  expect([await secondsAhead(), await secondsAhead(5), await secondsAhead(90.6)]).toEqual([30, 30, 91]);
  patchSettings({ loopMinIntervalSeconds: 120 });
  expect(await secondsAhead(90)).toBe(120);

  await tool('loop_control', { action: 'pause' });
  expect(await tool('loop_control', { action: 'continue' })).toEqual(
    refusal('loop is paused — only the user can resume it'),
  );
  // The tools still find a paused loop, so the model may stop it although it may not continue it.
  // A blank reason gives way to 'model-stop'.
  await tool('loop_control', { action: 'stop', reason: ' ' });
  expect(getLoop(id)).toMatchObject({ status: 'stopped', stopReason: 'model-stop', nextFireAt: null });
});
