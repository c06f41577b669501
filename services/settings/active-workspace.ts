import { existsSync, readFileSync, unlinkSync } from 'node:fs';
import { resolve } from 'node:path';
import { perRun } from '#platform';
import { isDirectorySafe, reportEvent, userDataPath, writeFileAtomic } from '#services/base';

const CACHE_MS = 1000;

const cache = perRun(() => ({ path: '', takenAt: -Infinity }));

/** The folder to work in when no task, project or worktree names one. */
export function getActiveWorkspace(): string {
  const { path, takenAt } = cache();
  return performance.now() - takenAt < CACHE_MS ? path : remember(storedFolder() ?? process.cwd());
}

export function setActiveWorkspace(candidate: string): { path: string } {
  if (typeof candidate !== 'string' || !candidate.trim()) {
    throw new Error('setActiveWorkspace: path must be a non-empty string');
  }
  const path = resolve(candidate);
  if (!existsSync(path)) throw new Error(`setActiveWorkspace: "${path}" does not exist`);
  if (!isDirectorySafe(path)) throw new Error(`setActiveWorkspace: "${path}" is not a directory`);
  const from = getActiveWorkspace();
  writeFileAtomic(statePath(), path);
  remember(path);
  if (from !== path) emitWorkspaceChanged({ action: 'set', from, to: path });
  return { path };
}

export function clearActiveWorkspace(): void {
  const from = getActiveWorkspace();
  cache().takenAt = -Infinity;
  try {
    unlinkSync(statePath());
  } catch {
    return;
  }
  emitWorkspaceChanged({ action: 'clear', from });
}

function statePath(): string {
  return userDataPath('active-workspace.txt');
}

/** A folder that is gone stays in the file, and counts again when it comes back. */
function storedFolder(): string | undefined {
  try {
    const text = readFileSync(statePath(), 'utf8');
    // A folder's own name may end in a blank, so the text is tried as it stands first.
    const folder = [text, text.trim()].find(isDirectorySafe);
    return folder && resolve(folder);
  } catch {
    return undefined;
  }
}

function remember(path: string): string {
  Object.assign(cache(), { path, takenAt: performance.now() });
  return path;
}

function emitWorkspaceChanged(payload: { action: 'set' | 'clear'; from: string; to?: string }): void {
  const path = payload.to ?? payload.from;
  reportEvent({
    type: 'workspace.changed',
    actorKind: 'user',
    entityKind: 'workspace',
    entityId: path,
    workspacePath: path,
    payload,
  });
}
