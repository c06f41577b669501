/*
 * Exercises plans and goals against a database, partly by direct calls and partly through the
 * bridge requests that registerPlanHandlers installs before each test. Direct calls set up a
 * state, and the expectations read it back as snapshots, as raw rows of plan_steps or as the
 * events that `desktop` received. Several tests disturb the database on purpose, by closing it,
 * making it read-only or taking a table away, to pin down what survives.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { GLOBAL_KEY, type PlanStep, plan } from '#bridge';
import { closeDb, getDb, setPersistenceReadOnlyMode, transaction } from '#services/db';
import { useDatabase } from '#tests/database';
import { createConversation } from '../store/conversations';
import { createGoal, listGoals, transitionGoal } from './goals';
import { registerPlanHandlers } from './handlers';
import { clearConversationState, getAllPlanGoalState } from './state';
import { applyUpdatePlan, getPlanSnapshot } from './steps';

const desktop = useDatabase();
beforeEach(registerPlanHandlers);

/**
 * Replaces the whole plan, so it does not matter what the key held before. The id '1' gets the
 * text 'do 1'.
 */
const setSteps = (key: string | undefined, ...ids: string[]) =>
  applyUpdatePlan(key, { replace: true, steps: ids.map((id) => ({ id, text: `do ${id}` })) });
const stepIds = (key: string) => getPlanSnapshot(key).steps.map(({ id }) => id);

it('approves by a merge of ids and statuses, which keeps a step added meanwhile and revives none', async () => {
  // `seen` is the plan as it was first shown. The next two calls change it in the meantime: 'gone'
  // is dropped, '2' is reworded and a step without an id is appended.
  const seen = setSteps('a', '1', '2', 'gone');
  setSteps('a', '1', '2');
  applyUpdatePlan('a', { steps: [{ id: '2', text: 'reworded' }, { text: 'added' }] });
  // Only ids and statuses are sent, so '2' keeps its new text. 'gone' is now a status for an
  // unknown id and is skipped.
  const snapshot = await desktop.call(plan.update, 'a', {
    steps: seen.steps.map(({ id }) => ({ id, status: 'done' as const })),
  });

  expect(snapshot).toEqual({
    conversationId: 'a',
    steps: [
      { id: '1', text: 'do 1', status: 'done' },
      { id: '2', text: 'reworded', status: 'done' },
      { id: expect.stringMatching(/^[\da-f-]{36}$/), text: 'added', status: 'pending' },
    ],
    totals: { pending: 1, in_progress: 0, done: 2, total: 3 },
  });
  // The direct calls above push nothing; this one event comes from the request.
  expect(desktop.received(plan.onUpdated)).toEqual([{ conversationId: 'a', snapshot }]);
  await desktop.call(plan.update, 'a', { replace: true });
  expect(stepIds('a')).toEqual([]);
});

it('keeps every plan whole, whatever step ids the tasks choose', () => {
  // Tasks a and b choose the same ids, and 'b:1' also looks like the stored form of step '1' of b.
  // Task c repeats an id within one plan.
  const plans = [setSteps('a', '1', '2', 'b:1'), setSteps('b', '1', '2', 'b:1'), setSteps('c', '3', '3')];
  closeDb();

  expect(['a', 'b', 'c'].map(getPlanSnapshot)).toEqual(plans);
  expect(stepIds('b')).toEqual(['1', '2', 'b:1']);
  expect(stepIds('c')).toEqual(['3', expect.stringMatching(/^[\da-f-]{36}$/)]);
  // 3 + 3 + 2 rows. Task a stores '1', '2' and 'a:b:1', and b stores 'b:1', 'b:2' and 'b:b:1', so
  // no row displaces another.
  expect(getDb().prepare('SELECT count(*) FROM plan_steps').pluck().get()).toBe(8);
});

it('raises a refused write, changes nothing, and goes on using the tables', () => {
  const before = setSteps('a', '1');
  // The merge copies this status onto the loaded step unchecked, so the refusal comes from the
  // table when the plan is saved.
  const badStep = { id: '1', status: 'finished' } as unknown as PlanStep;
  expect(() => applyUpdatePlan('a', { steps: [badStep] })).toThrow('CHECK constraint failed');
  setPersistenceReadOnlyMode(true);
  expect(() => setSteps('a', '2')).toThrow('readonly');
  expect(() => createGoal('a', { title: 'Ship' })).toThrow('readonly');
  expect(() => clearConversationState('a')).toThrow('readonly');
  setPersistenceReadOnlyMode(false);
  // The write of '3' goes through before the error, so the transaction has to take back something
  // already done.
  const failingCaller = () => {
    setSteps('a', '3');
    throw new Error('the caller failed');
  };
  expect(() => transaction(failingCaller)).toThrow('the caller failed');
  // None of the five failures has left a trace, neither in the steps nor as a goal.
  expect(getAllPlanGoalState()).toEqual([{ conversationId: 'a', planSteps: before.steps, goals: [] }]);

  setSteps('a', '4');
  expect(getDb().prepare('SELECT id FROM plan_steps').pluck().all()).toEqual(['4']);
});

it('carries on in memory, with what it knew, once the database is lost', () => {
  const warn = vi.spyOn(console, 'warn');
  setSteps('a', '1');
  const { id: goalId } = createGoal('a', { title: 'Ship' });
  // From here on a statement that touches `goals` fails, while plan_steps still exists.
  getDb().exec('DROP TABLE goals');

  // A step with neither text nor status is not a status alone, so it is appended to the '1' known
  // from before the loss.
  applyUpdatePlan('a', { steps: [{ id: '2' }] });
  transitionGoal('a', { goalId, action: 'start', actor: 'user' });
  setSteps('b', '1');
  expect(stepIds('a')).toEqual(['1', '2']);
  expect(listGoals('a')).toMatchObject([{ lifecycleStatus: 'active' }]);
  clearConversationState('a');
  expect(getAllPlanGoalState()).toMatchObject([{ conversationId: 'b' }]);
  // One warning stands for the whole loss, however many calls follow it.
  expect(warn.mock.calls.filter(([line]) => String(line).startsWith('[plan-goal-persistence]'))).toHaveLength(1);
});

it('saves to the database again once that has been opened anew', () => {
  getDb().exec('ALTER TABLE plan_steps RENAME TO away');
  setSteps('a', '1');
  getDb().exec('ALTER TABLE away RENAME TO plan_steps');
  closeDb();
  getDb();

  setSteps('a', '2');
  // Reads the table itself, because a snapshot would look the same if the plan were held only in
  // memory.
  expect(getDb().prepare('SELECT id FROM plan_steps').pluck().all()).toEqual(['2']);
});

it('clears one task or all, and announces each task’s empty plan', async () => {
  setSteps('a', '1');
  setSteps(undefined, '1');
  createGoal('b', { title: 'Ship' });
  const keys = async () => (await desktop.call(plan.listAllState)).map(({ conversationId }) => conversationId);

  await desktop.call(plan.clearConversationState, 'a');
  expect(await keys()).toEqual([GLOBAL_KEY, 'b']);
  await desktop.call(plan.clearAllState);
  expect(await keys()).toEqual([]);
  // The plan under GLOBAL_KEY is cleared too but brings no event, as it belongs to no task. Task b
  // had only a goal and is announced all the same.
  expect(desktop.received(plan.onUpdated)).toMatchObject([
    { conversationId: 'a', snapshot: { steps: [] } },
    { conversationId: 'b', snapshot: { steps: [] } },
  ]);
  await expect(desktop.call(plan.clearConversationState, '')).rejects.toThrow('conversationId is required');
});

it('switches plan mode, and announces it only for a task that exists', async () => {
  const { id } = createConversation('m');
  // This refused switch must leave no event; the list at the end holds just the two of the
  // existing task.
  expect(await desktop.call(plan.enterMode, 'gone')).toBe(false);
  expect(await desktop.call(plan.enterMode, id)).toBe(true);
  expect(await desktop.call(plan.isModeActive, id)).toBe(true);
  await desktop.call(plan.exitMode, id);
  expect(await desktop.call(plan.isModeActive, id)).toBe(false);
  expect(desktop.received(plan.onModeChanged)).toEqual([true, false].map((active) => ({ conversationId: id, active })));
});
