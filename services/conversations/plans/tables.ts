/*
 * Holds the SQL for plans and goals, run on a `Db` that the caller passes in. The steps of a key
 * are deleted and inserted again as one list, while goals are upserted singly. Reading undoes what
 * writing did to fit the tables: the key prefix comes off step ids, and null becomes undefined in
 * two goal fields. No function opens a transaction, so a caller whose statements must hold
 * together has to provide one.
 */
import type { Goal, PlanStep } from '#bridge';
import type { Db } from '#services/db';

/** The column of `goals` behind each field. */
const GOAL_COLUMNS = Object.entries({
  id: 'id',
  title: 'title',
  description: 'description',
  dueDate: 'due_date',
  lifecycleStatus: 'lifecycle_status',
  status: 'status',
  lastActor: 'last_actor',
  tokenBudget: 'token_budget',
  tokenUsed: 'token_used',
  timeBudgetMs: 'time_budget_ms',
  elapsedMs: 'elapsed_ms',
  activeSince: 'active_since',
  pausedAt: 'paused_at',
  completedAt: 'completed_at',
  abortedAt: 'aborted_at',
  blocker: 'blocker',
  completion: 'completion',
  transitionReason: 'transition_reason',
  loopId: 'loop_id',
  loopMaxIterations: 'loop_max_iterations',
  loopMaxWallclockMs: 'loop_max_wallclock_ms',
  loopTokenBudget: 'loop_token_budget',
  createdAt: 'created_at',
  updatedAt: 'updated_at',
} satisfies Record<keyof Goal, string>);

/**
 * An array in a template is joined with commas, which gives the select list: id AS id, and later
 * due_date AS dueDate. An upsert keeps the rowid, so goals stay in the order of their first
 * insertion.
 */
const SELECT_GOALS_SQL = `
  SELECT ${GOAL_COLUMNS.map(([field, column]) => `${column} AS ${field}`)}
  FROM goals WHERE conversation_id = ? ORDER BY rowid`;

/**
 * conversation_id is not among the updated columns, so a goal stays with the key that first stored
 * it.
 */
const UPSERT_GOAL_SQL = `
  INSERT INTO goals (conversation_id, ${GOAL_COLUMNS.map(([, column]) => column)})
  VALUES (@key, ${GOAL_COLUMNS.map(([field]) => `@${field}`)})
  ON CONFLICT (id) DO UPDATE SET ${GOAL_COLUMNS.map(([field, column]) => `${column} = @${field}`)}`;

/**
 * UNION drops duplicates: a key with both steps and goals comes once.
 */
export function selectKeys(db: Db): string[] {
  return db
    .prepare<[], string>('SELECT conversation_id FROM plan_steps UNION SELECT conversation_id FROM goals')
    .pluck()
    .all();
}

export function selectSteps(db: Db, key: string): PlanStep[] {
  // Takes off one prefix only: for key 'b' the row 'b:b:1' reads as 'b:1'.
  const prefix = `${key}:`;
  return db
    .prepare<[string], PlanStep>('SELECT id, text, status FROM plan_steps WHERE conversation_id = ? ORDER BY position')
    .all(key)
    .map((step) => (step.id.startsWith(prefix) ? { ...step, id: step.id.slice(prefix.length) } : step));
}

/**
 * Row ids are unique over all tasks, but models choose step ids, and mostly "1" and "2". An id that is taken is
 * stored behind the task's key. So is any id with a colon, which could otherwise be mistaken for such a one.
 */
export function replaceSteps(db: Db, key: string, steps: PlanStep[]): void {
  // The task's own rows must go first, or saving '1' again would find its old row and count the id
  // as taken.
  db.prepare('DELETE FROM plan_steps WHERE conversation_id = ?').run(key);
  const owner = db.prepare('SELECT conversation_id FROM plan_steps WHERE id = ?');
  const insert = db.prepare(
    `INSERT INTO plan_steps (id, conversation_id, text, status, position, created_at, updated_at)
     VALUES (@rowId, @key, @text, @status, @position, @now, @now)`,
  );
  const now = Date.now();
  for (const [position, { id, text, status }] of steps.entries()) {
    // If task a holds '1', task b stores its '1' as 'b:1' and a step really called 'b:1' as
    // 'b:b:1'.
    const rowId = id.includes(':') || owner.get(id) ? `${key}:${id}` : id;
    insert.run({ rowId, key, text, status, position, now });
  }
}

export function selectGoals(db: Db, key: string): Goal[] {
  return db
    .prepare<[string], Goal>(SELECT_GOALS_SQL)
    .all(key)
    .map((row) => ({ ...row, description: row.description ?? undefined, dueDate: row.dueDate ?? undefined }));
}

export function upsertGoal(db: Db, key: string, goal: Goal): void {
  db.prepare(UPSERT_GOAL_SQL).run({
    ...goal,
    key,
    description: goal.description ?? null,
    dueDate: goal.dueDate ?? null,
  });
}

export function deleteGoal(db: Db, key: string, goalId: string): void {
  db.prepare('DELETE FROM goals WHERE conversation_id = ? AND id = ?').run(key, goalId);
}

export function deleteState(db: Db, key: string): void {
  db.prepare('DELETE FROM plan_steps WHERE conversation_id = ?').run(key);
  db.prepare('DELETE FROM goals WHERE conversation_id = ?').run(key);
}
