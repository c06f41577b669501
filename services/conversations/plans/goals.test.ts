/*
 * Runs the goal functions against a database, with a new goal `Ship` and a token budget of 1000 in
 * conversation `a` before each test. Two tables drive single transitions through `act`: one lists
 * what is applied, the other what is refused. Further tests cover time counting, list order and
 * the older status updates. The last group binds the goal to a loop and records what the loop's
 * handler hears in a table of the same database, so that a rollback shows there too.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { Goal, GoalAction, GoalTransitionRequest } from '#bridge';
import { getDb } from '#services/db';
import { patchSettings } from '#services/settings';
import { useDatabase } from '#tests/database';
import { goalLoopTransitionHandler } from './goal-loop';
import { bindGoalLoop, createGoal, getGoal, listGoals, transitionGoal, updateGoal } from './goals';
import { clearAllState, clearConversationState, getAllPlanGoalState } from './state';

type Details = Partial<GoalTransitionRequest>;

useDatabase();
let goalId: string;
beforeEach(() => {
  goalId = createGoal('a', { title: ' Ship ', tokenBudget: 1000 }).id;
});

/**
 * The defaults satisfy `block` and `complete`, so a case names only what it tests. `details` comes
 * last and can replace even `goalId`, or take a default away with undefined.
 */
const act = (action: string, details: Details = {}) =>
  transitionGoal('a', {
    goalId,
    action: action as GoalAction,
    actor: 'user',
    blocker: 'stuck',
    completion: 'shipped',
    ...details,
  });

// Each case holds the earlier actions, the action, its details and the expected fields. The token
// limit lies at 1000: 999 used leaves the goal open, 1000 blocks it, and the budget's reason
// replaces the given `dropped`.
it.each<[string[], string, Details, Partial<Goal>]>([
  [[], 'start', { reason: ' go ' }, { status: 'in_progress', lastActor: 'user', transitionReason: 'go' }],
  [['block'], 'resume', {}, { lifecycleStatus: 'active', blocker: null }],
  [['block'], 'complete', { now: 9 }, { status: 'done', completion: 'shipped', completedAt: 9, blocker: null }],
  [['start'], 'abort', { now: 9 }, { status: 'abandoned', abortedAt: 9, activeSince: null }],
  [[], 'edit', { dueDate: 'May', tokenBudget: null }, { title: 'Ship', dueDate: 'May', tokenBudget: null }],
  [[], 'edit', { timeBudgetMs: 0 }, { lifecycleStatus: 'blocked', blocker: 'time-budget-exhausted' }],
  [['complete'], 'edit', { timeBudgetMs: 0 }, { lifecycleStatus: 'completed', timeBudgetMs: 0 }],
  [[], 'record_usage', { tokensUsed: 999 }, { lifecycleStatus: 'open', tokenUsed: 999, activeSince: null }],
  [
    ['start'],
    'record_usage',
    { tokensUsed: 1000, reason: 'dropped' },
    { status: 'open', lastActor: 'system', transitionReason: 'token-budget-exhausted', activeSince: null },
  ],
])('after %j, applies %s with %o', (before, action, details, expected) => {
  for (const earlier of before) act(earlier);
  expect(act(action, details)).toMatchObject(expected);
  expect(getGoal('a', goalId)).toMatchObject(expected);
});

// Blocking a completed goal with an empty blocker pins the order of the checks: the state is
// refused before the text is looked at.
it.each<[string[], string, Details, string]>([
  [['start', 'pause'], 'start', {}, 'start requires open status, got paused.'],
  [[], 'pause', {}, 'pause requires active status, got open.'],
  [['abort'], 'resume', {}, 'resume requires paused or blocked status, got aborted.'],
  [['complete'], 'block', { blocker: '' }, 'cannot block a completed goal.'],
  [[], 'block', { blocker: ' ' }, 'blocker is required for action=block.'],
  [[], 'complete', { completion: undefined }, 'completion is required for action=complete.'],
  [[], 'edit', { title: ' ' }, 'title is required'],
  [[], 'edit', { title: 'New', tokenBudget: 1.5 }, '"tokenBudget" must be a non-negative integer or null.'],
  [['start'], 'record_usage', { tokensUsed: 1, elapsedMs: -1 }, '"elapsedMs" must be a non-negative integer or null.'],
  [[], 'abort', { actor: 'model' }, 'model authority cannot abort a goal.'],
  [[], 'clear', { actor: 'model' }, 'model authority cannot clear a goal.'],
  [[], 'finish', {}, 'unknown action "finish".'],
  [[], 'start', { goalId: 'x' }, 'no goal with id "x"'],
])('after %j, refuses %s with %o and changes nothing', (before, action, details, message) => {
  for (const earlier of before) act(earlier);
  // Stored state is compared because `getGoal` adds the running span, which could grow between two
  // reads of a started goal.
  const stored = getAllPlanGoalState();
  // An Error object makes Vitest compare the whole message; a string would accept any message that
  // contains it.
  expect(() => act(action, details)).toThrow(new Error(`update_goal: ${message}`));
  expect(getAllPlanGoalState()).toEqual(stored);
});

it('counts active time once: reads add the running span, the tables do not hold it', () => {
  act('start', { now: 1000 });
  act('record_usage', { now: 3000, elapsedMs: 100 });
  vi.spyOn(Date, 'now').mockReturnValue(4000);
  // Usage at 3000 stored 2000 ms of running time plus the reported 100, and the span began again
  // there. This read at 4000 adds 1000.
  expect(getGoal('a', goalId)?.elapsedMs).toBe(3100);
  expect(getAllPlanGoalState()[0]?.goals[0]?.elapsedMs).toBe(2100);
  act('pause', { now: 6000 });
  act('resume', { now: 20_000 });
  // The pause at 6000 brought the stored time to 5100. The 14 seconds until the resume don't
  // count, and the last second makes 6100.
  expect(act('complete', { now: 21_000 })).toMatchObject({ elapsedMs: 6100, pausedAt: null });
});

it('lists the last updated goal first, even while the clock stands still', () => {
  vi.spyOn(Date, 'now').mockReturnValue(0);
  createGoal('a', { title: 'Second' });
  createGoal('a', { title: 'Third' });
  act('edit');
  expect(() => createGoal('a', { title: ' ' })).toThrow('create_goal: title is required');
  expect(listGoals('a').map(({ title }) => title)).toEqual(['Ship', 'Third', 'Second']);
});

it('turns the older statuses into actions, and keeps the edit when the action is refused', () => {
  expect(updateGoal('a', { goalId, status: 'in_progress' }).lifecycleStatus).toBe('active');
  act('pause');
  expect(updateGoal('a', { goalId, status: 'in_progress' }).lifecycleStatus).toBe('active');
  // The default actor is the model, which may not abort. The edit before that has already saved
  // the title, as the last line of this test shows.
  expect(() => updateGoal('a', { goalId, title: 'New', status: 'abandoned' })).toThrow('model authority cannot abort');
  updateGoal('a', { goalId, status: 'done' });
  // Repeating `done` must not reach `complete`, which refuses a completed goal.
  expect(updateGoal('a', { goalId, status: 'done' })).toMatchObject({ title: 'New', completion: 'Marked done.' });
});

describe('a goal that owns a loop', () => {
  const binding = { loopId: 'loop', maxIterations: 5, maxWallclockMs: null, tokenBudget: null };
  const heardByLoop = () => getDb().prepare('SELECT line FROM heard').pluck().all();

  beforeEach(() => {
    bindGoalLoop('a', goalId, binding);
    getDb().exec('CREATE TABLE heard (line TEXT)');
    return goalLoopTransitionHandler.fill((key, goal, action) => {
      // The row is written before the throw, so an empty `heard` after a refusal proves that the
      // transaction was rolled back.
      getDb().prepare('INSERT INTO heard VALUES (?)').run(`${key} ${action} ${goal.lifecycleStatus}`);
      if (goal.title === 'Refused') throw new Error('the loop refuses');
    });
  });

  it('owns one loop, and a loop has one goal', () => {
    expect(bindGoalLoop('a', goalId, { ...binding, maxIterations: 9 })).toMatchObject({
      loopMaxIterations: 9,
      lastActor: 'system',
      transitionReason: 'loop-bound',
    });
    expect(() => bindGoalLoop('a', goalId, { ...binding, loopId: 'other' })).toThrow('goal already owns loop "loop".');
    // `bindGoalLoop` looks only at its own goal; it is the database that refuses a second goal for
    // the same loop.
    expect(() => bindGoalLoop('a', createGoal('a', { title: 'Rival' }).id, binding)).toThrow('UNIQUE');
  });

  it('starts only while loops are enabled', () => {
    expect(() => act('start')).toThrow('loops are disabled; the goal-owned loop cannot be started.');
    patchSettings({ loopsEnabled: true });
    act('start');
    expect(heardByLoop()).toEqual(['a start active']);
  });

  it('changes together with its loop, or neither does', () => {
    const before = getGoal('a', goalId);
    expect(() => act('edit', { title: 'Refused' })).toThrow('the loop refuses');
    // The handler runs before the goal is written, so this failure comes after its row went into
    // `heard`, and that row has to vanish too.
    getDb().exec("CREATE TRIGGER full BEFORE UPDATE ON goals BEGIN SELECT RAISE(ABORT, 'no room'); END");
    expect(() => act('block')).toThrow('no room');
    expect([getGoal('a', goalId), heardByLoop()]).toEqual([before, []]);
  });

  it.each([
    ['alone', () => act('clear')],
    ['with its task’s plan', () => clearConversationState('a')],
    ['with everything', clearAllState],
  ])('tells its loop when it is cleared %s', (_, clear) => {
    clear();
    expect([listGoals('a'), heardByLoop()]).toEqual([[], ['a clear open']]);
  });
});
