/*
 * Creates the table of proposed artifact edits and an index that finds an artifact's proposals by
 * status, newest first. A proposal hangs on both its artifact and the revision it was based on,
 * and is deleted with either.
 */
import type { Migration } from './migration';

/**
 * Equal offsets are allowed, so 5 to 5 marks an empty range. The foreign key on accepted_revision
 * is not enforced while that column is null, which lets a pending proposal exist before any
 * revision results from it.
 */
const ARTIFACT_EDIT_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS artifact_edit_proposals (
    id TEXT PRIMARY KEY,
    artifact_id TEXT NOT NULL REFERENCES artifacts (id) ON DELETE CASCADE,
    base_revision INTEGER NOT NULL,
    start_offset INTEGER NOT NULL CHECK (start_offset >= 0),
    end_offset INTEGER NOT NULL CHECK (end_offset >= start_offset),
    replacement TEXT NOT NULL,
    proposed_content TEXT NOT NULL,
    rationale TEXT,
    actor_kind TEXT NOT NULL CHECK (actor_kind IN ('user', 'assistant', 'system', 'import')),
    actor_id TEXT,
    status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'accepted', 'rejected', 'conflict')),
    accepted_revision INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    FOREIGN KEY (artifact_id, base_revision) REFERENCES artifact_revisions (artifact_id, revision) ON DELETE CASCADE,
    -- artifact_id cannot become null, so an accepted revision can only be deleted with its whole artifact.
    FOREIGN KEY (artifact_id, accepted_revision)
      REFERENCES artifact_revisions (artifact_id, revision) ON DELETE SET NULL
  );
  CREATE INDEX IF NOT EXISTS idx_artifact_edit_proposals_artifact
    ON artifact_edit_proposals (artifact_id, status, created_at DESC);
`;

export const artifactEdits: Migration = {
  version: 26,
  description: 'VA-4 — immutable artifact edit proposals',
  up: (db) => db.exec(ARTIFACT_EDIT_SCHEMA_SQL),
};
