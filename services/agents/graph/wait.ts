/*
 * Holds a caller until one of a few tasks looks different from what the caller last saw. All
 * targets are read first, and a stale cursor is answered at once; otherwise change signals lead to
 * fresh reads that are compared with that first one. Timeout and abort end the wait as well, each
 * with a last read. No `await` stands between the first read and the subscription, so no other
 * code of this process can run in between.
 */
import type { TaskSnapshot, TaskWaitResult, TaskWaitTarget } from '#bridge';
import { asString, clampInteger, ownLoopPass } from '#services/base';
import { subscribeTaskChanges, type TaskChangeSignal } from '#services/turns';
import { readTaskSnapshot } from './snapshot';

export const MAX_WAIT_TARGETS = 8;
const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_TIMEOUT_MS = 300_000;

/** Waits until one of the targets changes, or the task that owns it is steered. */
export async function waitForTasks(
  targets: TaskWaitTarget[],
  { timeoutMs, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<TaskWaitResult> {
  if (!Array.isArray(targets) || targets.length < 1 || targets.length > MAX_WAIT_TARGETS) {
    throw new Error('wait_tasks requires 1 to 8 targets');
  }
  // Reads every target again in the order of `targets`, so snapshots can be compared by index. It
  // throws when a task is not found.
  const read = () => targets.map((target) => readTaskSnapshot(target?.taskId));
  const first = read();
  // A target without `afterCursor` is compared with its own cursor and so never counts as missed.
  // With `afterCursor` 'a' and a current cursor 'b' it does.
  const missed = first.filter(({ cursor }, index) => cursor !== (asString(targets[index]?.afterCursor) ?? cursor));
  if (missed.length > 0) return result('changed', first, missed);
  // Checked after the missed changes, so a change already there is reported even if the signal has
  // been aborted.
  if (signal?.aborted) return result('cancelled', first);

  let steered = false;
  function resultOfChanges(): TaskWaitResult | undefined {
    const now = read();
    const changed = now.filter(({ cursor }, index) => cursor !== first[index]?.cursor);
    if (changed.length > 0) return result('changed', now, changed);
    // Steering need not alter any cursor, so the wait ends with all targets named as changed.
    return steered ? result('changed', now, now) : undefined;
  }

  return new Promise((resolve, reject) => {
    let isLookDue = false;
    const unsubscribe = subscribeTaskChanges((change) => {
      // Relevance is judged by the nodes of the first read, not by those that have appeared since.
      if (!first.some((snapshot) => concerns(change, snapshot))) return;
      steered ||= change.kind === 'steer';
      if (!isLookDue) void lookSoon();
    });
    const limitMs = clampInteger(timeoutMs, DEFAULT_TIMEOUT_MS, 0, MAX_TIMEOUT_MS);
    const timer = setTimeout(() => endWith(() => result('timeout', read())), limitMs);
    const cancel = () => endWith(() => result('cancelled', read()));
    signal?.addEventListener('abort', cancel);

    /** The sender of a signal may be a turn that is starting. It goes first, and a burst of signals costs one read. */
    async function lookSoon(): Promise<void> {
      isLookDue = true;
      await ownLoopPass();
      // A timeout or abort during the pause has cleared the flag in `endWith`, and this look must
      // then do nothing.
      if (!isLookDue) return;
      isLookDue = false;
      endWith(resultOfChanges);
    }

    /** The wait goes on when there is no result. A read that fails ends it too. */
    function endWith(findResult: () => TaskWaitResult | undefined): void {
      try {
        const found = findResult();
        if (!found) return;
        resolve(found);
      } catch (error) {
        reject(error);
      }
      // Reached only once the promise is resolved or rejected. Without a result the early return
      // keeps subscription, timer and abort listener alive.
      unsubscribe();
      isLookDue = false;
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
    }
  });
}

function concerns({ entityId, conversationId }: TaskChangeSignal, { node, descendants }: TaskSnapshot): boolean {
  // A null `conversationId` must not match nodes that have no owner, so such a signal counts by
  // `entityId` alone.
  return [node, ...descendants].some(
    ({ metadata, ownerConversationId }) =>
      metadata.entityId === entityId || (conversationId !== null && ownerConversationId === conversationId),
  );
}

function result(reason: TaskWaitResult['reason'], tasks: TaskSnapshot[], changed: TaskSnapshot[] = []): TaskWaitResult {
  return { reason, tasks, changedTaskIds: changed.map(({ taskId }) => taskId) };
}
