import { errorMessage } from '#services/base';
import type { Db } from '../sqlite';
import { REVISION_SOURCE_INDEX_SQL } from './24-artifacts';
import { MIGRATIONS } from './list';
import type { Migration } from './migration';
import { readUserVersion, writeUserVersion } from './user-version';

const LATEST_VERSION = Math.max(0, ...MIGRATIONS.map((migration) => migration.version));

interface MigrationSummary {
  startVersion: number;
  endVersion: number;
  applied: number[];
}

/** Throws when a newer build wrote the database. Call it before anything that writes. */
export function refuseNewerDatabase(db: Db): void {
  const version = readUserVersion(db);
  if (version <= LATEST_VERSION) return;
  throw new Error(
    `db-migrations: DB user_version is ${version} but this build only knows migrations up to v${LATEST_VERSION}. ` +
      'Did you downgrade Oskavel? Refusing to run — please launch the newer version or restore a backup.',
  );
}

/** Brings the database to `LATEST_VERSION`. A failing step is rolled back; the steps before it stay. */
export function runMigrations(db: Db): MigrationSummary {
  refuseNewerDatabase(db);
  const startVersion = readUserVersion(db);
  const applied: number[] = [];
  for (const migration of MIGRATIONS) {
    if (migration.version > startVersion && applyMigration(db, migration)) applied.push(migration.version);
  }
  // Some files passed version 24 before it made this index. A version of its own would lock older builds out.
  db.exec(REVISION_SOURCE_INDEX_SQL);
  return { startVersion, endVersion: readUserVersion(db), applied };
}

/**
 * False when another process, such as a headless run beside a starting window, applied the step first.
 * The write lock is taken before the version is read: SQLite waits for a lock only at the start of a transaction.
 */
function applyMigration(db: Db, { version, description, up }: Migration): boolean {
  const step = db.transaction(() => {
    if (readUserVersion(db) >= version) return false;
    up(db);
    writeUserVersion(db, version);
    return true;
  });
  try {
    return step.immediate();
  } catch (cause) {
    throw new Error(`db-migrations v${version} (${description}) failed: ${errorMessage(cause)}`, { cause });
  }
}
