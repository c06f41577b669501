// A shell lives in the back end and outlives the panels that show it. Attaching finds it, or starts it.

import type { ShellKind, TerminalSessionSnapshot } from '#bridge';
import { dataOf, request } from '#ui/state';

/** Every task has one shell of each kind. */
export interface ShellAddress {
  id: string;
  /** Null while no task is shown. */
  owner: string | null;
  shellKind: ShellKind;
}

interface Start {
  snapshot: Promise<TerminalSessionSnapshot>;
  spawnListeners: (() => void)[];
}

/** The attach under way, by session id. Panels that follow each other quickly share it, and so start one shell. */
const pendingStarts = new Map<string, Start>();

export function sessionId(owner: string | null, shellKind: ShellKind): string {
  return `oskavel-task:${encodeURIComponent(owner ?? 'home')}:${shellKind}`;
}

/** `onSpawned` tells that a new shell has the id now: all that was heard under it until then was the old one's. */
export function attachSession(
  shell: ShellAddress,
  restart: boolean,
  onSpawned: () => void,
): Promise<TerminalSessionSnapshot> {
  let start = pendingStarts.get(shell.id);
  if (!start) {
    const spawnListeners: Start['spawnListeners'] = [];
    const snapshot = findOrSpawn(shell, restart, spawnListeners).finally(() => pendingStarts.delete(shell.id));
    start = { snapshot, spawnListeners };
    pendingStarts.set(shell.id, start);
  }
  start.spawnListeners.push(onSpawned);
  return start.snapshot;
}

async function findOrSpawn(
  { id, owner, shellKind }: ShellAddress,
  restart: boolean,
  listeners: Start['spawnListeners'],
) {
  const { terminal } = window.api;
  const existing = await dataOf(terminal.snapshot({ id }));
  if (existing && !restart) return existing;
  if (existing?.running) await request(terminal.kill({ id }));

  await dataOf(terminal.spawn({ id, conversationId: owner, shellKind }));
  for (const listener of listeners) listener();
  const spawned = await dataOf(terminal.snapshot({ id }));
  if (!spawned) throw new Error('Terminal exited before it could attach.');
  return spawned;
}
