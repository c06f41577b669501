/*
 * Ends a run at the user's request along one of two paths. A run with a live handle is only
 * signalled, after its running descendants; a run that is merely stored as running gets its end
 * here, first in the store and then as a broadcast.
 */
import type { AgentRun, TaskStopResult } from '#bridge';
import { broadcastAgentRunEvent } from '../events/notices';
import { getLiveHandle } from '../live-work';
import { finishRun, getRun, listRunningChildRunIds } from './store';

/** A live run is only aborted here: the runner stores and announces its end. Null when there is no such run. */
export function stopRun(id: string): TaskStopResult | null {
  const live = getLiveHandle(id);
  if (live) {
    const childrenAborted = abortDescendants(id);
    live.abort('user-stop');
    return { stopped: true, wasLive: true, childrenAborted };
  }
  const run = getRun(id);
  if (!run) return null;
  if (run.status !== 'running') return { stopped: false, wasLive: false, status: run.status };
  settleOrphan(run);
  return { stopped: true, wasLive: false };
}

function abortDescendants(runId: string): number {
  const family = new Set([runId]);
  // A Set also visits members added while it is iterated, so grandchildren are reached and a
  // repeated id cannot loop. With a → b → c, family ends as a, b, c, and slice(1) drops a.
  for (const id of family) for (const childId of listRunningChildRunIds(id)) family.add(childId);
  const handles = [...family].slice(1).flatMap((id) => getLiveHandle(id) ?? []);
  for (const handle of handles) handle.abort('parent-stopped');
  return handles.length;
}

function settleOrphan({ id, agentType, label, parentConvId, parentRunId, background, startedAt }: AgentRun): void {
  const ending = { status: 'aborted', finishedAt: Date.now(), error: 'aborted by user (handle was not live)' } as const;
  finishRun({ id, ...ending });
  broadcastAgentRunEvent({ runId: id, agentType, label, parentConvId, parentRunId, background, startedAt, ...ending });
}
