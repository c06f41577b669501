import { randomUUID } from 'node:crypto';
import type { Loop, LoopFilter, LoopMode } from '#bridge';
import { transaction } from '#services/db';
import { table } from './table';

export const LOOP_MODES: LoopMode[] = ['interval', 'self_paced', 'autonomous'];

export type LoopCeilings = Pick<Loop, 'maxIterations' | 'maxWallclockMs' | 'tokenBudget'>;
type LoopPatch = Partial<Omit<Loop, 'id' | 'conversationId' | 'mode' | 'createdAt' | 'updatedAt'>>;
type NewLoop = Pick<Loop, 'conversationId' | 'mode'> &
  Pick<LoopPatch, 'instruction' | 'model' | 'intervalSeconds' | 'nextFireAt' | keyof LoopCeilings>;

const loops = table<Loop>('loops', [
  'id',
  'conversationId',
  'mode',
  'status',
  'instruction',
  'model',
  'intervalSeconds',
  'maxIterations',
  'maxWallclockMs',
  'tokenBudget',
  'iteration',
  'tokensUsed',
  'activeMs',
  'startedAt',
  'lastIterationAt',
  'nextFireAt',
  'stopReason',
  'createdAt',
  'updatedAt',
]);

export const getLoop = loops.get;

export function createLoop(input: NewLoop): Loop {
  const now = Date.now();
  const times = { startedAt: now, createdAt: now, updatedAt: now, nextFireAt: input.nextFireAt ?? now };
  return loops.insert({ ...input, ...times, id: randomUUID(), status: 'running' });
}

/** Newest first. */
export function listLoops(filter?: LoopFilter): Loop[] {
  return loops.filter(filter ?? {}, 'created_at DESC, rowid DESC');
}

/** A field that the patch names is written even when it is undefined, and without a firing time a loop is always due. */
export function updateLoop(id: string, patch: LoopPatch): Loop | null {
  return Object.keys(patch).length === 0 ? getLoop(id) : loops.update(id, { ...patch, updatedAt: Date.now() });
}

/** Sets a loop of any status running, and due at once. */
export function resumeLoop(id: string, ceilings?: LoopCeilings): Loop | null {
  return updateLoop(id, { ...ceilings, status: 'running', nextFireAt: Date.now(), stopReason: null });
}

/** Without a reason the stored one stays. An iteration under way is not aborted. */
export function haltLoop(id: string, status: 'paused' | 'stopped' | 'done', stopReason?: string): Loop | null {
  return updateLoop(id, { status, nextFireAt: null, ...(stopReason && { stopReason }) });
}

export function deleteLoop(id: string): boolean {
  return transaction((db) => {
    db.prepare('DELETE FROM loop_backlog WHERE loop_id = ?').run(id);
    db.prepare('DELETE FROM loop_runs WHERE loop_id = ?').run(id);
    return loops.remove(id);
  });
}

export function listDueLoops(now: number): Loop[] {
  return loops.select(
    "WHERE status = 'running' AND (next_fire_at IS NULL OR next_fire_at <= ?) ORDER BY next_fire_at, rowid LIMIT 50",
    now,
  );
}

/**
 * The loop that a model in this task speaks of: the one whose iteration is under way, else the newest. The open run
 * counts too, because the model marks its item as done before it steers the loop.
 */
export function getActiveLoopForConversation(conversationId: string): Loop | null {
  const [loop] = loops.select(
    `WHERE conversation_id = ? AND status IN ('running', 'paused')
     ORDER BY EXISTS (SELECT 1 FROM loop_backlog WHERE loop_id = loops.id AND status = 'in_progress')
           OR EXISTS (SELECT 1 FROM loop_runs WHERE loop_id = loops.id AND status = 'running') DESC,
       created_at DESC, rowid DESC
     LIMIT 1`,
    conversationId,
  );
  return loop ?? null;
}
