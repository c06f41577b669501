/*
 * Creates nothing: it looks for three tables that must already exist and throws with the name of
 * the first one missing, in the order listed.
 */
import type { Migration } from './migration';

export const baseline: Migration = {
  version: 1,
  description: 'PS1 baseline: stamp the v0.8.x schema as version 1',
  up(db) {
    const findTable = db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?");
    const missing = ['conversations', 'messages', 'events'].find((table) => !findTable.get(table));
    if (missing) {
      throw new Error(
        `db-migrations v1: baseline table "${missing}" is missing — cannot stamp user_version. Run initSchema first.`,
      );
    }
  },
};
