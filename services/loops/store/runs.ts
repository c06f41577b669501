import { randomUUID } from 'node:crypto';
import type { LoopRun } from '#bridge';
import { transaction } from '#services/db';
import { clampLimit, table } from './table';

const runs = table<LoopRun>('loop_runs', [
  'id',
  'loopId',
  'iteration',
  'backlogId',
  'startedAt',
  'finishedAt',
  'status',
  'tokensUsed',
  'createdAt',
]);

/** The only item of an interval loop comes round again, also when the model had already marked it as done. */
const REQUEUE_STRANDED_SQL = `
  UPDATE loop_backlog SET status = 'pending', started_at = NULL, finished_at = NULL
  WHERE status = 'in_progress' OR id IN (
    SELECT backlog_id FROM loop_runs JOIN loops ON loops.id = loop_runs.loop_id
    WHERE loop_runs.status = 'running' AND mode = 'interval'
      AND (SELECT count(*) FROM loop_backlog WHERE loop_id = loops.id) = 1
  )`;

export function recordLoopRun(run: Pick<LoopRun, 'loopId' | 'iteration' | 'backlogId' | 'startedAt'>): LoopRun {
  return runs.insert({ ...run, id: randomUUID(), status: 'running', createdAt: Date.now() });
}

export function finishLoopRun(id: string, end: Pick<LoopRun, 'status' | 'tokensUsed' | 'finishedAt'>): LoopRun | null {
  return runs.update(id, end);
}

/** Highest iteration first. */
export function listLoopRuns(loopId: string, limit?: number): LoopRun[] {
  return runs.select(
    'WHERE loop_id = ? ORDER BY iteration DESC, rowid DESC LIMIT ?',
    loopId,
    clampLimit(limit, 50, 500),
  );
}

/** Repairs what a process left that ended during an iteration. Answers the numbers of rows changed. */
export function sweepStaleIterationState(now: number): { items: number; runs: number } {
  return transaction((db) => ({
    items: db.prepare(REQUEUE_STRANDED_SQL).run().changes,
    runs: db.prepare("UPDATE loop_runs SET status = 'error', finished_at = ? WHERE status = 'running'").run(now)
      .changes,
  }));
}
