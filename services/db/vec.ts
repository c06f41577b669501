import { load } from 'sqlite-vec';
import { errorMessage } from '#services/base';
import type { Db } from './sqlite';

let vecAvailable = false;
let vecLoadError: string | null = null;

/** Never fails: without the extension only vector search is missing. */
export function loadSqliteVec(db: Db): void {
  try {
    load(db);
    const version = db.prepare('SELECT vec_version() AS v').pluck().get();
    if (typeof version !== 'string') throw new Error('vec_version() returned no result');
    vecLoadError = null;
    console.log(`[db] sqlite-vec loaded (vec_version=${version})`);
  } catch (error) {
    vecLoadError = errorMessage(error);
    console.warn(`[db] sqlite-vec UNAVAILABLE: ${vecLoadError}`);
  }
  vecAvailable = vecLoadError === null;
}

export function isVecAvailable(): boolean {
  return vecAvailable;
}

export function getVecLoadError(): string | null {
  return vecLoadError;
}
