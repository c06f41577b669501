/*
 * Loads the sqlite-vec extension into a connection and remembers whether that worked.
 * `loadSqliteVec` writes the shared state and the two getters read it; before the first load they
 * answer false and null.
 */
import { load } from 'sqlite-vec';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import type { Db } from './sqlite';

const extension = perRun(() => ({ available: false, loadError: null as string | null }));

/** Never fails: without the extension only vector search is missing. */
export function loadSqliteVec(db: Db): void {
  const state = extension();
  try {
    load(db);
    // Calling a function of the extension proves that it is registered on this connection.
    const version = db.prepare('SELECT vec_version() AS v').pluck().get();
    if (typeof version !== 'string') throw new Error('vec_version() returned no result');
    state.loadError = null;
    console.log(`[db] sqlite-vec loaded (vec_version=${version})`);
  } catch (error) {
    state.loadError = errorMessage(error);
    console.warn(`[db] sqlite-vec UNAVAILABLE: ${state.loadError}`);
  }
  state.available = state.loadError === null;
}

export function isVecAvailable(): boolean {
  return extension().available;
}

export function getVecLoadError(): string | null {
  return extension().loadError;
}
