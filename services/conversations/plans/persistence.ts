// The tables are the truth, and are read at every use: a restore or a caller's rollback leaves nothing stale.
// Memory holds what was last read or saved. It takes over only while the database is lost;
// any other failure (busy, read-only, a refused row) reaches the caller and changes nothing.

import type { Goal, PlanGoalStateEntry, PlanStep } from '#bridge';
import { perRun } from '#platform';
import { type Db, getDb, trackDatabaseLoss, transaction } from '#services/db';
import { deleteGoal, deleteState, replaceSteps, selectGoals, selectKeys, selectSteps, upsertGoal } from './tables';

const memory = perRun(() => new Map<string, PlanGoalStateEntry>());
const database = trackDatabaseLoss('plan-goal-persistence');

/** A copy, which the caller may change. */
export function loadState(key: string): PlanGoalStateEntry {
  database.attempt(() => {
    const db = getDb();
    remember({ conversationId: key, planSteps: selectSteps(db, key), goals: selectGoals(db, key) });
  });
  return structuredClone(memory().get(key)) ?? { conversationId: key, planSteps: [], goals: [] };
}

export function loadKeys(): string[] {
  return database.attempt(() => selectKeys(getDb())) ?? [...memory().keys()];
}

export function savePlanSteps(key: string, steps: PlanStep[]): void {
  const entry = loadState(key);
  write((db) => replaceSteps(db, key, steps));
  remember({ ...entry, planSteps: steps });
}

export function saveGoal(key: string, goal: Goal, steerLoop?: () => void): void {
  const entry = loadState(key);
  write((db) => upsertGoal(db, key, goal), steerLoop);
  const index = entry.goals.findIndex(({ id }) => id === goal.id);
  remember({ ...entry, goals: index < 0 ? [...entry.goals, goal] : entry.goals.with(index, goal) });
}

export function removeGoal(key: string, goalId: string, steerLoop: () => void): void {
  const entry = loadState(key);
  write((db) => deleteGoal(db, key, goalId), steerLoop);
  remember({ ...entry, goals: entry.goals.filter(({ id }) => id !== goalId) });
}

export function removeState(keys: string[], steerLoops: () => void): void {
  write((db) => {
    for (const key of keys) deleteState(db, key);
  }, steerLoops);
  for (const key of keys) memory().delete(key);
}

/** What `steerLoop` writes is saved together with the change, or neither is. */
function write(change: (db: Db) => void, steerLoop?: () => void): void {
  database.attempt(() =>
    transaction((db) => {
      steerLoop?.();
      change(db);
    }),
  );
  if (database.isLost()) steerLoop?.();
}

function remember(entry: PlanGoalStateEntry): void {
  memory().set(entry.conversationId, structuredClone(entry));
}
