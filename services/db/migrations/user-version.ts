import type { Db } from '../sqlite';

export function readUserVersion(db: Db): number {
  const version = db.pragma('user_version', { simple: true });
  if (typeof version !== 'number') {
    throw new Error(`db-migrations: PRAGMA user_version returned a non-number: ${JSON.stringify(version)}`);
  }
  return version;
}

export function writeUserVersion(db: Db, version: number): void {
  if (!Number.isInteger(version) || version < 0) {
    throw new Error(`db-migrations: refusing to write invalid user_version ${version}`);
  }
  db.pragma(`user_version = ${version}`);
}
