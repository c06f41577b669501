/*
 * Creates the tables for artifacts, their numbered revisions and the annotations on a revision,
 * then copies older documents into them. An artifact points to its newest content through
 * current_revision, and triggers guard that pointer and the revisions themselves. Content is
 * changed by adding a revision, not by editing one. Deleting a conversation or message keeps the
 * artifact and clears the link to it; deleting the artifact removes its revisions and, through
 * them, their annotations.
 */
import { ARTIFACT_TYPES } from '../artifact-kinds';
import { migrateLegacyDocumentArtifacts } from './24-legacy-documents';
import type { Migration } from './migration';

/** Without it, every deleted message scans all revisions with their content. */
export const REVISION_SOURCE_INDEX_SQL =
  'CREATE INDEX IF NOT EXISTS idx_artifact_revisions_source_message ON artifact_revisions (source_message_id)';

/**
 * To add content, insert the revision first and then raise current_revision: going from 1 to 2
 * aborts while row 2 is missing, and going from 2 back to 1 always aborts. To bring back old
 * content, store it again as a new revision. A new artifact is the other way round: its row comes
 * first, with current_revision 1, because revision 1 references it; the triggers do not watch
 * inserts. The list of types is written into the CHECK when the table is created, so a type added
 * to ARTIFACT_TYPES later is refused by existing databases until the table is rebuilt.
 */
const ARTIFACT_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS artifacts (
    id TEXT PRIMARY KEY,
    conversation_id TEXT REFERENCES conversations (id) ON DELETE SET NULL,
    source_message_id TEXT REFERENCES messages (id) ON DELETE SET NULL,
    source_kind TEXT NOT NULL CHECK (source_kind IN ('native', 'document', 'research', 'ephemeral')),
    source_key TEXT,
    artifact_type TEXT NOT NULL CHECK (artifact_type IN (${ARTIFACT_TYPES.map((type) => `'${type}'`).join(', ')})),
    title TEXT NOT NULL,
    sandbox_policy TEXT NOT NULL CHECK (sandbox_policy IN ('text', 'strict-static', 'strict-interactive')),
    current_revision INTEGER NOT NULL DEFAULT 1 CHECK (current_revision >= 1),
    export_filename TEXT,
    export_mime_type TEXT,
    export_metadata_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(export_metadata_json)),
    provenance_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(provenance_json)),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE UNIQUE INDEX IF NOT EXISTS idx_artifacts_source
    ON artifacts (source_kind, source_key) WHERE source_key IS NOT NULL;
  CREATE INDEX IF NOT EXISTS idx_artifacts_conversation ON artifacts (conversation_id, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_artifacts_message ON artifacts (source_message_id);

  CREATE TABLE IF NOT EXISTS artifact_revisions (
    artifact_id TEXT NOT NULL REFERENCES artifacts (id) ON DELETE CASCADE,
    revision INTEGER NOT NULL CHECK (revision >= 1),
    content TEXT NOT NULL,
    content_sha256 TEXT NOT NULL CHECK (length(content_sha256) = 64),
    size_bytes INTEGER NOT NULL CHECK (size_bytes >= 0),
    actor_kind TEXT NOT NULL CHECK (actor_kind IN ('user', 'assistant', 'system', 'import')),
    actor_id TEXT,
    source_message_id TEXT REFERENCES messages (id) ON DELETE SET NULL,
    metadata_json TEXT NOT NULL DEFAULT '{}' CHECK (json_valid(metadata_json)),
    created_at INTEGER NOT NULL,
    PRIMARY KEY (artifact_id, revision)
  );
  CREATE INDEX IF NOT EXISTS idx_artifact_revisions_created ON artifact_revisions (artifact_id, created_at DESC);
  ${REVISION_SOURCE_INDEX_SQL};

  CREATE TABLE IF NOT EXISTS artifact_annotations (
    id TEXT PRIMARY KEY,
    artifact_id TEXT NOT NULL,
    revision INTEGER NOT NULL CHECK (revision >= 1),
    start_offset INTEGER,
    end_offset INTEGER,
    body TEXT NOT NULL,
    actor_kind TEXT NOT NULL CHECK (actor_kind IN ('user', 'assistant', 'system', 'import')),
    actor_id TEXT,
    status TEXT NOT NULL DEFAULT 'open' CHECK (status IN ('open', 'resolved')),
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    CHECK (
      (start_offset IS NULL AND end_offset IS NULL)
      OR (start_offset IS NOT NULL AND end_offset IS NOT NULL AND start_offset >= 0 AND end_offset >= start_offset)
    ),
    FOREIGN KEY (artifact_id, revision) REFERENCES artifact_revisions (artifact_id, revision) ON DELETE CASCADE
  );
  CREATE INDEX IF NOT EXISTS idx_artifact_annotations_revision
    ON artifact_annotations (artifact_id, revision, created_at);

  -- Every column but source_message_id, which deleting a message must be able to clear.
  CREATE TRIGGER IF NOT EXISTS artifact_revisions_immutable
  BEFORE UPDATE OF
    artifact_id, revision, content, content_sha256, size_bytes, actor_kind, actor_id, metadata_json, created_at
  ON artifact_revisions
  BEGIN SELECT RAISE(ABORT, 'artifact revisions are immutable'); END;

  CREATE TRIGGER IF NOT EXISTS artifact_current_revision_monotonic
  BEFORE UPDATE OF current_revision ON artifacts
  WHEN new.current_revision < old.current_revision
  BEGIN SELECT RAISE(ABORT, 'artifact current revision cannot move backwards'); END;

  CREATE TRIGGER IF NOT EXISTS artifact_current_revision_exists
  BEFORE UPDATE OF current_revision ON artifacts
  WHEN new.current_revision > old.current_revision
    AND NOT EXISTS (SELECT 1 FROM artifact_revisions WHERE artifact_id = new.id AND revision = new.current_revision)
  BEGIN SELECT RAISE(ABORT, 'artifact current revision does not exist'); END;
`;

export const artifacts: Migration = {
  version: 24,
  description: 'VA-1 — persistent artifact identities, revisions, annotations, and additive legacy document backfill',
  up(db) {
    db.exec(ARTIFACT_SCHEMA_SQL);
    // Needs the tables above. The triggers are already in force, so the copied documents must keep
    // to the same order: artifact, revision, then any raise of current_revision.
    migrateLegacyDocumentArtifacts(db);
  },
};
