/*
 * Keeps the work items of loops in `loop_backlog`: texts come in as pending rows, are handed out
 * by position, and are patched as their status changes. Adding and reordering read the present
 * positions and write new ones inside one transaction, so the numbers they build on cannot shift
 * in between. The listing and the lookups by status share one order, in which the row id settles
 * ties.
 */
import { randomUUID } from 'node:crypto';
import type { LoopBacklogItem } from '#bridge';
import { listOf } from '#services/base';
import { getDb, transaction } from '#services/db';
import { clampLimit, table } from './table';

type Status = LoopBacklogItem['status'];
type BacklogPatch = Partial<Pick<LoopBacklogItem, 'status' | 'result' | 'startedAt' | 'finishedAt'>>;

/** A reorder gives pending items the numbers of finished ones, so positions can tie. */
const IN_ORDER = 'ORDER BY position, rowid';

const backlog = table<LoopBacklogItem>('loop_backlog', [
  'id',
  'loopId',
  'position',
  'task',
  'status',
  'result',
  'createdAt',
  'startedAt',
  'finishedAt',
]);

/**
 * The narrower type leaves `position` and `task` out of a caller's patch; `reorderBacklog` sets
 * positions through the table itself.
 */
export const updateBacklogItem: (id: string, patch: BacklogPatch) => LoopBacklogItem | null = backlog.update;
export const removeBacklogItem = backlog.remove;

/** The entries of a list as trimmed texts, without the blank ones. */
export function taskTexts(tasks: unknown): string[] {
  // `?? ''` keeps a null entry from becoming the text "null": of ' a ', null and 7, the texts 'a'
  // and '7' remain.
  return listOf(tasks)
    .map((task) => String(task ?? '').trim())
    .filter((task) => task !== '');
}

/** New work goes behind everything that the loop has seen. */
export function enqueueBacklog(loopId: string, tasks: string[]): LoopBacklogItem[] {
  return transaction(() => {
    // Looks at items of every status. After a last position of 4, two tasks get 5 and 6; an empty
    // backlog starts at 0. Blank texts are dropped before the numbering and leave no gap.
    const [last] = backlog.select('WHERE loop_id = ? ORDER BY position DESC LIMIT 1', loopId);
    const first = last ? last.position + 1 : 0;
    const createdAt = Date.now();
    return taskTexts(tasks).map((task, index) =>
      backlog.insert({ id: randomUUID(), loopId, position: first + index, task, status: 'pending', createdAt }),
    );
  });
}

/** Numbers the pending items from 0: first those that are named, then the others in their former order. */
export function reorderBacklog(loopId: string, orderedIds: string[]): void {
  transaction(() => {
    const pending = backlog.select(`WHERE loop_id = ? AND status = 'pending' ${IN_ORDER}`, loopId).map(({ id }) => id);
    // A set keeps the first place of a duplicate. With a, b, c pending and c, x, c named, the
    // result is c, a, b at 0, 1, 2. Ids that are not pending in this loop are ignored.
    const ordered = new Set([...orderedIds.filter((id) => pending.includes(id)), ...pending]);
    for (const [position, id] of [...ordered].entries()) backlog.update(id, { position });
  });
}

export function countBacklog(loopId: string, status?: Status): number {
  // Without a status the bound null makes `coalesce` compare the column with itself, so the status
  // restricts nothing.
  return getDb()
    .prepare('SELECT count(*) FROM loop_backlog WHERE loop_id = ? AND status = coalesce(?, status)')
    .pluck()
    .get(loopId, status ?? null) as number;
}

export function listBacklog(loopId: string): LoopBacklogItem[] {
  return backlog.select(`WHERE loop_id = ? ${IN_ORDER}`, loopId);
}

export function nextBacklogItem(loopId: string): LoopBacklogItem | null {
  return firstItem(loopId, 'pending');
}

export function inProgressBacklogItem(loopId: string): LoopBacklogItem | null {
  return firstItem(loopId, 'in_progress');
}

/** Last finished first. */
export function listRecentDone(loopId: string, limit?: number): LoopBacklogItem[] {
  const clause = "WHERE loop_id = ? AND status = 'done' ORDER BY finished_at DESC, rowid DESC LIMIT ?";
  // Five items by default; a limit of 0 is raised to 1, and 80 is cut to 50.
  return backlog.select(clause, loopId, clampLimit(limit, 5, 50));
}

function firstItem(loopId: string, status: Status): LoopBacklogItem | null {
  return backlog.select(`WHERE loop_id = ? AND status = ? ${IN_ORDER} LIMIT 1`, loopId, status)[0] ?? null;
}
