/*
 * Copies the documents kept as JSON on message rows into the artifacts and artifact_revisions
 * tables. Every stored array is parsed and cut down to its well-formed entries, and each entry
 * becomes one object of named values that feeds both inserts. The artifact id and source key come
 * from the message id and document id alone, and both inserts skip rows that exist, so a second
 * run adds nothing.
 */
import { asString, isRecord, parseJson, sha256Hex } from '#services/base';
import { hasColumn } from '../add-column';
import { inferArtifactType, legacyArtifactId, sandboxPolicyForType } from '../artifact-kinds';
import type { Db } from '../sqlite';

const ORIGIN = 'messages.documents';

interface MessageRow {
  id: string;
  conversation_id: string;
  documents: string;
  created_at: number;
}

interface LegacyDocument {
  id: string;
  name: string;
  mimeType: string;
  content: string;
  /**
   * isLegacyDocument does not check this field, so importDocument must test it before use.
   */
  createdAt?: unknown;
}

/** Makes an artifact of each document kept on a message, unless it has one. Answers how many it made. */
export function migrateLegacyDocumentArtifacts(db: Db): number {
  // A messages table without one of these columns has nothing to import, and the SELECT below
  // would throw on it.
  if (!['conversation_id', 'documents', 'created_at'].every((column) => hasColumn(db, 'messages', column))) return 0;
  const messages = db
    .prepare<[], MessageRow>("SELECT id, conversation_id, documents, created_at FROM messages WHERE documents <> ''")
    .all();
  let imported = 0;
  for (const message of messages) {
    const documents = parseJson(message.documents);
    // Another JSON value than an array skips the whole message, while a malformed entry inside an
    // array drops only that entry.
    if (!Array.isArray(documents)) continue;
    for (const document of documents.filter(isLegacyDocument)) {
      if (importDocument(db, message, document)) imported += 1;
    }
  }
  return imported;
}

function isLegacyDocument(value: unknown): value is LegacyDocument {
  // The callback's result is judged by truthiness, so content gets a typeof test of its own, which
  // lets an empty document through.
  return isRecord(value) && [value.id, value.name, value.mimeType].every(asString) && typeof value.content === 'string';
}

/** False when the artifact was there already. */
function importDocument(db: Db, message: MessageRow, document: LegacyDocument): boolean {
  // Message m1 with document d1 gives "m1:d1", which keeps equal document ids on different
  // messages apart.
  const sourceKey = `${message.id}:${document.id}`;
  const type = inferArtifactType(document.mimeType, document.name);
  // Counts UTF-8 bytes, not characters: "# Café" has 6 characters but a size of 7.
  const sizeBytes = Buffer.byteLength(document.content);
  const origin = { conversationId: message.conversation_id, messageId: message.id };
  const values = {
    ...origin,
    id: legacyArtifactId('document', sourceKey),
    sourceKey,
    type,
    policy: sandboxPolicyForType(type),
    name: document.name,
    mimeType: document.mimeType,
    exportMetadata: JSON.stringify({ legacyDocumentId: document.id, sizeBytes }),
    provenance: JSON.stringify({ source: ORIGIN, ...origin, legacyDocumentId: document.id }),
    content: document.content,
    hash: sha256Hex(document.content),
    sizeBytes,
    metadata: JSON.stringify({ importedFrom: ORIGIN }),
    time: Number.isFinite(document.createdAt) ? document.createdAt : message.created_at,
  };
  // Only this insert decides the answer. The revision insert runs even for an artifact that was
  // there, and is ignored if revision 1 exists.
  const { changes } = db.prepare(INSERT_ARTIFACT_SQL).run(values);
  db.prepare(INSERT_REVISION_SQL).run(values);
  return changes > 0;
}

/**
 * OR IGNORE passes over a duplicate key, but a foreign key violation still throws and so fails the
 * migration step.
 */
const INSERT_ARTIFACT_SQL = `
  INSERT OR IGNORE INTO artifacts (
    id, conversation_id, source_message_id, source_kind, source_key, artifact_type, title, sandbox_policy,
    current_revision, export_filename, export_mime_type, export_metadata_json, provenance_json, created_at, updated_at
  ) VALUES (
    @id, @conversationId, @messageId, 'document', @sourceKey, @type, @name, @policy,
    1, @name, @mimeType, @exportMetadata, @provenance, @time, @time
  )
`;

const INSERT_REVISION_SQL = `
  INSERT OR IGNORE INTO artifact_revisions (
    artifact_id, revision, content, content_sha256, size_bytes, actor_kind, source_message_id, metadata_json, created_at
  ) VALUES (@id, 1, @content, @hash, @sizeBytes, 'import', @messageId, @metadata, @time)
`;
