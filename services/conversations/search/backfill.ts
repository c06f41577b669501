import { errorMessage } from '#services/base';
import { getDb } from '#services/db';
import { rebuildSessionIndex } from '../store/session-index';

/** Builds the search index when it is empty. Never fails. */
export function backfillSessionsFts(): { rebuilt: boolean; rows: number } {
  try {
    const rows = countIndexRows();
    if (rows > 0) return { rebuilt: false, rows };
  } catch (error) {
    console.warn('[conversation-store] FTS backfill skipped:', errorMessage(error));
    return { rebuilt: false, rows: 0 };
  }
  try {
    rebuildSessionIndex();
    return { rebuilt: true, rows: countIndexRows() };
  } catch (error) {
    console.error('[conversation-store] FTS backfill failed:', errorMessage(error));
    return { rebuilt: false, rows: 0 };
  }
}

/** FTS5 keeps a few bytes per row in this table. Counting the index itself would read all its text, at every start. */
function countIndexRows(): number {
  return getDb().prepare('SELECT count(*) FROM sessions_fts_docsize').pluck().get() as number;
}
