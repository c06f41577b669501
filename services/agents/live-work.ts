// The one register of agent work that can be stopped. Stop, revocation, deletion and quit all read it.

import { perRun } from '#platform';

export type StopReason = 'user-stop' | 'parent-stopped' | 'identity-revoked' | 'task-deleted' | 'application-shutdown';

interface LiveWork {
  /** The run's id. A strategy has no run, and is known by its identity's id. */
  id: string;
  kind: 'sub-agent' | 'strategy' | 'workflow';
  conversationId: string | null;
  identityId: string | null;
  abort(reason: StopReason): void;
  /** Resolves or rejects when the work has ended and its end is stored. */
  settled: Promise<unknown>;
}

const register = perRun(() => ({ entries: new Map<string, LiveWork>(), shuttingDown: false }));

/** The work stays in the register until it has settled. What begins during a quit is aborted at once. */
export function enterWork(work: LiveWork): void {
  const { entries, shuttingDown } = register();
  const leave = () => entries.delete(work.id);
  entries.set(work.id, work);
  work.settled.then(leave, leave);
  if (shuttingDown) work.abort('application-shutdown');
}

export function getLiveHandle(id: string, kind: LiveWork['kind'] = 'sub-agent'): LiveWork | undefined {
  const work = register().entries.get(id);
  return work?.kind === kind ? work : undefined;
}

/** In the order in which it began, so a workflow stands before its steps. */
export function listLiveWork(): LiveWork[] {
  return [...register().entries.values()];
}

/** Answers how many sub-agents and strategies it aborted. */
export function abortIdentityWork(identityId: string): number {
  return abortEach('identity-revoked', (work) => work.identityId === identityId).length;
}

/** For a task that is deleted: sub-agents and strategies outlive a turn that was steered away from them. */
export function abortTaskWork(conversationId: string): void {
  abortEach('task-deleted', (work) => work.conversationId === conversationId);
}

export function isShuttingDown(): boolean {
  return register().shuttingDown;
}

/** Takes no more work, aborts all there is, and resolves when that has settled. */
export async function shutdownAgentWork(): Promise<void> {
  register().shuttingDown = true;
  await Promise.allSettled(abortEach('application-shutdown', () => true).map(({ settled }) => settled));
}

function abortEach(reason: StopReason, matches: (work: LiveWork) => boolean): LiveWork[] {
  const aborted = listLiveWork().filter(matches);
  for (const work of aborted) work.abort(reason);
  return aborted;
}
