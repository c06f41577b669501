/*
 * Applies the pull request schema and then adds the repository id, both SHAs and an update time to
 * conversation_pull_requests.
 */
import { safeAddColumn } from '../add-column';
import { PULL_REQUESTS_SQL } from '../schema/github';
import type { Migration } from './migration';

export const pullRequestContext: Migration = {
  version: 27,
  description: 'PR-1 - bind immutable PR repository and SHA context',
  up(db) {
    // Goes first because safeAddColumn throws when the table is missing.
    db.exec(PULL_REQUESTS_SQL);
    safeAddColumn(db, 'conversation_pull_requests', 'repo_id INTEGER');
    safeAddColumn(db, 'conversation_pull_requests', 'base_sha TEXT');
    safeAddColumn(db, 'conversation_pull_requests', 'head_sha TEXT');
    // SQLite adds a NOT NULL column only with a default, so older rows read 0.
    safeAddColumn(db, 'conversation_pull_requests', 'updated_at INTEGER NOT NULL DEFAULT 0');
  },
};
