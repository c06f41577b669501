/*
 * Tests how a goal, the loop it owns and the automations bound to it act on one another. Calls go
 * through the tools, the bridge and goal transitions, and the outcome is read back from the
 * stores. Each test starts with a new goal, and the tests share goalId and world, whose clock is
 * moved by hand.
 */
import { beforeEach, expect, test } from 'vitest';
import { type Fields, type GoalTransitionRequest, loops } from '#bridge';
import { createGoal, getGoal, transitionGoal } from '#services/conversations';
import { patchSettings } from '#services/settings';
import { hold } from '#tests/provider';
import { runAutomation } from '../automations/runner';
import { createAutomation, getAutomation } from '../automations/store';
import { HOUR, useUnattendedWork } from '../fixtures/unattended';
import { tickLoops } from '../runner/controller';
import { listBacklog } from '../store/backlog';
import { getLoop } from '../store/loops';
import { listLoopRuns } from '../store/runs';

const world = useUnattendedWork();
const { desktop, provider, tool } = world;
let goalId: string;

const bindLoop = (more?: Fields) => tool('goal_bind_loop', { goal_id: goalId, mode: 'self_paced', ...more });
const change = (request: Omit<GoalTransitionRequest, 'goalId'>) => transitionGoal(world.task, { goalId, ...request });

async function boundAutomation(ceilings?: Fields): Promise<string> {
  const { id } = createAutomation({ label: 'Daily', prompt: 'Look again', cron: '0 9 * * *' });
  await tool('automation_bind_goal', { automation_id: id, goal_id: goalId, ...ceilings });
  return id;
}

/**
 * A refused wake does not make runAutomation throw, so the tests read the refusal from lastResult,
 * where it stands behind [error].
 */
async function wake(automationId: string): Promise<string | null | undefined> {
  await runAutomation(automationId);
  return getAutomation(automationId)?.lastResult;
}

beforeEach(() => {
  // The budget of 100 is what the record_usage case below uses up with its 100 tokens.
  goalId = createGoal(world.task, { title: 'Ship', tokenBudget: 100 }).id;
});

test("binding starts an open goal, on the task's model and under ceilings that only tighten", async () => {
  patchSettings({ defaultModel: 'other' });
  await expect(bindLoop({ token_budget: -1 })).rejects.toThrow(
    '"token_budget" must be a non-negative integer or null.',
  );
  await expect(boundAutomation()).rejects.toThrow('goal loop bridge: the goal does not own a loop.');
  // 10 tightens the limit from the settings, 9e9 is looser than 1,800,000 and gives way, and 0
  // sets no ceiling, which leaves 500,000.
  const { goal, loop } = await bindLoop({ max_iterations: 10, max_wallclock_ms: 9e9, token_budget: 0 });
  expect(goal).toMatchObject({ lifecycleStatus: 'active', loopId: loop.id, loopMaxIterations: 10 });
  expect(loop).toMatchObject({ instruction: 'Ship', model: 'scripted', status: 'running', nextFireAt: world.now });
  expect(loop).toMatchObject({ maxIterations: 10, maxWallclockMs: 1_800_000, tokenBudget: 500_000 });
  await expect(bindLoop()).rejects.toThrow(`goal loop bridge: goal already owns loop "${loop.id}".`);
});

// Each row holds the goal change, then the loop's status and stop reason, and last the status of
// the run that the change fell into.
test.each([
  [{ action: 'pause', actor: 'user' }, 'paused', 'goal-paused', 'error'],
  [{ action: 'abort', actor: 'user' }, 'stopped', 'goal-aborted', 'error'],
  [{ action: 'clear', actor: 'system' }, 'stopped', 'goal-cleared', 'error'],
  [{ action: 'record_usage', actor: 'model', tokensUsed: 100 }, 'paused', 'token-budget-exhausted', 'error'],
  [{ action: 'block', actor: 'model', blocker: 'No access' }, 'paused', 'No access', 'done'],
  [{ action: 'complete', actor: 'model', completion: 'Shipped' }, 'done', 'goal-completed', 'done'],
] as const)('%j during an iteration', async (request, status, stopReason, runStatus) => {
  const { loop } = await bindLoop({ tasks: ['a', 'b'] });
  const pause = hold();
  provider.script([pause, 'Goodbye.']);
  const tick = tickLoops();
  // The change has to wait until the model has been called; made earlier, it would not fall inside
  // an iteration.
  await expect.poll(() => provider.chats).toHaveLength(1);
  change(request);
  pause.release();
  await tick;
  expect(getLoop(loop.id)).toMatchObject({ status, stopReason });
  expect(listLoopRuns(loop.id)).toMatchObject([{ status: runStatus }]);
});

test('an edit leaves a stopped loop stopped, a resume does not, and with loops off an edit is refused', async () => {
  const { loop } = await bindLoop();
  await desktop.call(loops.stop, loop.id);
  // Neither an edit nor recorded usage wakes the loop that the user stopped; resuming the goal
  // further down does.
  change({ action: 'edit', actor: 'model', title: 'Ship it' });
  change({ action: 'record_usage', actor: 'model', tokensUsed: 1 });
  expect(getLoop(loop.id)).toMatchObject({ status: 'stopped', nextFireAt: null });
  change({ action: 'pause', actor: 'user' });
  change({ action: 'resume', actor: 'user' });
  expect(getLoop(loop.id)).toMatchObject({ status: 'running', nextFireAt: world.now, stopReason: null });

  patchSettings({ loopsEnabled: false });
  expect(() => change({ action: 'edit', actor: 'user', title: 'No' })).toThrow('goal loop bridge: loops are disabled.');
  // The title still reads Ship it, so the refused edit left nothing behind.
  expect(getGoal(world.task, goalId)?.title).toBe('Ship it');
});

test('a wake gives an idle loop work, and is refused when there can be none', async () => {
  const { loop } = await bindLoop();
  const tight = await boundAutomation({ max_iterations: 2 });
  const loose = await boundAutomation();
  expect(getLoop(loop.id)?.maxIterations).toBe(2);

  for (let day = 0; day < 2; day++) {
    world.now += 24 * HOUR;
    expect(JSON.parse((await wake(tight))!)).toMatchObject({ goalId, loopId: loop.id, nextFireAt: world.now });
    await tickLoops();
  }
  // Two iterations have used up the ceiling of 2. The first wake found Ship still waiting and
  // queued nothing, the second found the backlog empty and queued Look again, and the third is
  // refused before it gets to queue anything.
  expect(await wake(tight)).toBe('[error] goal loop bridge: loop reached max-iterations; wake refused.');
  expect(listBacklog(loop.id).map(({ task, status }) => `${task}: ${status}`)).toEqual([
    'Ship: done',
    'Look again: done',
  ]);

  await wake(loose);
  // Without a ceiling of its own, this automation wakes the loop under the 25 of the settings, and
  // two iterations are within that.
  expect(getLoop(loop.id)).toMatchObject({ status: 'running', maxIterations: 25 });
  change({ action: 'clear', actor: 'user' });
  expect(await wake(loose)).toBe('[error] goal loop bridge: bound goal has no owned loop.');
});
