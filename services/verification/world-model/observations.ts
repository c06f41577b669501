// What a conversation's tool calls have seen and done in the workspace. It is kept in memory only.

import { existsSync } from 'node:fs';
import { perRun } from '#platform';
import { strictClock } from '#services/base';
import { type PatchOperation, resolvePathWithinWorkspace } from '#services/tools';
import { classifyShellCommand, isKnownReadOnly } from './commands';
import { type FileFingerprint, hashFileAt } from './file-hash';
import { resolveFrom, type TaskWorkspace } from './paths';

/**
 * One record more pushes out the oldest, and a search that stood only in that record is no longer
 * recognised as a repeat.
 */
const MAX_SEARCH_RECORDS = 200;

interface FileObservation extends FileFingerprint {
  via: 'shell-read' | 'patch-write';
}

export interface SearchRecord {
  query: string;
  /** The directory that it ran in, relative to the workspace. */
  scope: string;
  /**
   * Not a count of matches: 1 when the search succeeded, 0 when it ended without a match.
   */
  hits: 0 | 1;
  /** The workspace may have changed since. */
  expired: boolean;
}

interface WorldModelState {
  /** By absolute path. */
  files: Map<string, FileObservation>;
  /** Oldest first. */
  searches: SearchRecord[];
  /**
   * Null until the first write. The file index compares it for equality to decide whether its kept
   * list still holds.
   */
  lastWriteAt: number | null;
}

const states = perRun(() => new Map<string, WorldModelState>());
/** The file index tells two writes apart by their times. */
const writeClock = strictClock();

/** `directory` is where the command ran. */
export function recordShellOutcome(task: TaskWorkspace, command: string, exitedCleanly: boolean, directory: string) {
  const { conversationId, workspaceRoot } = task;
  const { reads, writes, mutationCapable } = classifyShellCommand(command);
  const filesOf = (paths: string[]) => paths.flatMap((path) => resolveFrom(workspaceRoot, directory, path) ?? []);
  // This comes before the check for success, since a command that failed may have changed part of
  // its files. Without a record, `checkFreshness` answers "unobserved" instead of comparing with
  // an outdated fingerprint.
  for (const file of filesOf(writes)) stateOf(conversationId).files.delete(file);
  if (!exitedCleanly) return;

  if (mutationCapable || writes.length > 0) recordWrite(conversationId);
  // Stricter than the test for a write: `true` names no file and is not known to change any, so it
  // leaves `lastWriteAt` alone, yet it expires the searches because it is not on the read-only
  // list.
  if (!isKnownReadOnly(command)) expireSearches(conversationId);
  // Written files are fingerprinted as the command left them. One that it removed yields no
  // fingerprint and so stays forgotten.
  for (const file of filesOf([...writes, ...reads])) observe(conversationId, file, 'shell-read');
}

/**
 * A path that does not resolve inside the workspace is passed over, but the patch still counts as
 * a write and expires the searches.
 */
export function recordPatchOutcome({ conversationId, workspaceRoot }: TaskWorkspace, ops: PatchOperation[]): void {
  recordWrite(conversationId);
  expireSearches(conversationId);
  for (const { kind, path } of ops) {
    const file = resolvePathWithinWorkspace(workspaceRoot, path);
    if (!file) continue;
    if (kind === 'delete') stateOf(conversationId).files.delete(file);
    else observe(conversationId, file, 'patch-write');
  }
}

export function recordSearch(conversationId: string, query: string, scope: string, hits: 0 | 1): void {
  const { searches } = stateOf(conversationId);
  searches.push({ query, scope, hits, expired: false });
  if (searches.length > MAX_SEARCH_RECORDS) searches.shift();
}

/**
 * Records are marked and not removed, because a later refusal still reads the expired ones to tell
 * which folders have been searched.
 */
export function expireSearches(conversationId: string): void {
  for (const search of getSearches(conversationId)) search.expired = true;
}

export function getSearches(conversationId: string): readonly SearchRecord[] {
  return states().get(conversationId)?.searches ?? [];
}

export function getFileObservation(conversationId: string, absPath: string): FileObservation | undefined {
  return states().get(conversationId)?.files.get(absPath);
}

export function getLastWriteAt(conversationId: string): number | null {
  return states().get(conversationId)?.lastWriteAt ?? null;
}

/**
 * "unobserved" also covers a path that was seen before but is no longer a regular file that can be
 * read.
 */
export function checkFreshness(conversationId: string, absPath: string): 'missing' | 'unobserved' | 'fresh' | 'stale' {
  if (!existsSync(absPath)) return 'missing';
  const seen = getFileObservation(conversationId, absPath);
  const now = seen && hashFileAt(absPath);
  if (!seen || !now) return 'unobserved';
  // Two hashes settle it alone, so a mere change of time leaves a small file fresh. If either is
  // null, size and time must both match.
  const isSame =
    seen.hash && now.hash ? seen.hash === now.hash : seen.size === now.size && seen.mtimeMs === now.mtimeMs;
  return isSame ? 'fresh' : 'stale';
}

export function clearWorldModelState(conversationId: string): void {
  states().delete(conversationId);
}

function recordWrite(conversationId: string): void {
  stateOf(conversationId).lastWriteAt = writeClock();
}

function observe(conversationId: string, file: string, via: FileObservation['via']): void {
  const fingerprint = hashFileAt(file);
  if (fingerprint) stateOf(conversationId).files.set(file, { ...fingerprint, via });
}

function stateOf(conversationId: string): WorldModelState {
  const state = states().get(conversationId) ?? { files: new Map(), searches: [], lastWriteAt: null };
  states().set(conversationId, state);
  return state;
}
