// On the lazy surface a model sees a few core tools and unlocks the others with `tool_search`. The unlocked names
// outlive a restart; whether the surface is in use, and how often the model searched for nothing, do not.

import { perRun } from '#platform';
import { clearToolUnlocks, loadToolUnlocks, saveToolUnlocks } from '#services/conversations';

/** A model that keeps sending blank searches cannot work the lazy surface, and gets every tool instead. */
const MALFORMED_SEARCH_DOWNGRADE_THRESHOLD = 3;

interface UnlockState {
  /** In the order of their first unlock. Absent until the stored names are loaded. */
  names?: Set<string>;
  usesLazySurface: boolean;
  malformedSearches: number;
}

const states = perRun(() => new Map<string, UnlockState>());

function stateOf(conversationId: string): UnlockState {
  const state = states().get(conversationId) ?? { usesLazySurface: false, malformedSearches: 0 };
  states().set(conversationId, state);
  return state;
}

function unlockedNames(conversationId: string): Set<string> {
  const state = stateOf(conversationId);
  state.names ??= new Set(loadToolUnlocks(conversationId));
  return state.names;
}

export function unlockTools(conversationId: string, names: string[]): void {
  if (names.length === 0) return;
  const unlocked = unlockedNames(conversationId);
  for (const name of names) unlocked.add(name);
  saveToolUnlocks(conversationId, names);
}

export function getUnlockedTools(conversationId: string): string[] {
  return isSurfaceDowngraded(conversationId) ? [] : [...unlockedNames(conversationId)];
}

export function activateLazySurface(conversationId: string): void {
  stateOf(conversationId).usesLazySurface = true;
}

export function isLazyActive(conversationId: string): boolean {
  return stateOf(conversationId).usesLazySurface && !isSurfaceDowngraded(conversationId);
}

export function isSurfaceDowngraded(conversationId: string): boolean {
  return stateOf(conversationId).malformedSearches >= MALFORMED_SEARCH_DOWNGRADE_THRESHOLD;
}

/** Answers the number of blank searches so far. */
export function recordMalformedSearch(conversationId: string): number {
  return ++stateOf(conversationId).malformedSearches;
}

export function clearToolUnlockState(conversationId: string): void {
  states().delete(conversationId);
  clearToolUnlocks(conversationId);
}
