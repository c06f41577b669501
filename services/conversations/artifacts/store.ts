// An artifact is born with revision 1 and then only grows: nothing here changes or deletes content.
// Whoever takes content from a model checks it first, with `validateArtifactContent`.

import { randomUUID } from 'node:crypto';
import type { Artifact, ArtifactActor, ArtifactRevision, ArtifactType, Fields } from '#bridge';
import { sha256Hex } from '#services/base';
import { ARTIFACT_TYPES, getDb, sandboxPolicyForType, transaction } from '#services/db';
import { requireArtifact, requireRevision } from './read';

/**
 * The three omitted fields are not the caller's to choose: the policy follows from the type, the
 * revision starts at 1, and the update time equals the creation time. Type and title are optional
 * in the Partial and are made mandatory again here.
 */
export interface NewArtifact
  extends ArtifactActor,
    Partial<Omit<Artifact, 'sandboxPolicy' | 'currentRevision' | 'updatedAt'>> {
  artifactType: ArtifactType;
  title: string;
  content: string;
  revisionMetadata?: Fields;
}

interface NewRevision extends ArtifactActor {
  artifactId: string;
  content: string;
  sourceMessageId?: string;
  metadata?: Fields;
  createdAt?: number;
}

export function createArtifact(input: NewArtifact): Artifact {
  // Null and not undefined, because both ids also go into the provenance JSON, where
  // `JSON.stringify` would drop an undefined key.
  const { id = randomUUID(), conversationId = null, sourceMessageId: messageId = null, createdAt = Date.now() } = input;
  assertArtifactType(input.artifactType);
  // The trimmed title is the one that is stored: ' Notes ' becomes 'Notes', and a title of blanks
  // alone is refused.
  const title = input.title.trim();
  if (!title) throw new Error('artifact title is required');
  // The artifact and its first revision appear together. If the revision is refused, for example
  // for an unknown actor kind, the artifact row goes too.
  return transaction((db) => {
    assertProvenance(input.conversationId, input.sourceMessageId);
    // `current_revision` is left to the table's default, which has to agree with the 1 passed to
    // `insertRevision` below. In the provenance the caller's own fields come last, so they
    // override the two ids.
    db.prepare(
      `INSERT INTO artifacts (
        id, conversation_id, source_message_id, source_kind, source_key, artifact_type, title, sandbox_policy,
        export_filename, export_mime_type, export_metadata_json, provenance_json, created_at, updated_at
      ) VALUES (
        @id, @conversationId, @messageId, @sourceKind, @sourceKey, @artifactType, @title, @sandboxPolicy,
        @exportFilename, @exportMimeType, @exportMetadata, @provenance, @createdAt, @createdAt
      )`,
    ).run({
      id,
      conversationId,
      messageId,
      sourceKind: input.sourceKind ?? 'native',
      sourceKey: input.sourceKey,
      artifactType: input.artifactType,
      title,
      sandboxPolicy: sandboxPolicyForType(input.artifactType),
      exportFilename: input.exportFilename,
      exportMimeType: input.exportMimeType,
      exportMetadata: JSON.stringify(input.exportMetadata ?? {}),
      provenance: JSON.stringify({ conversationId, messageId, ...input.provenance }),
      createdAt,
    });
    // The spread carries the source message along, so revision 1 is linked to the same message as
    // the artifact.
    insertRevision(1, { ...input, artifactId: id, metadata: input.revisionMetadata, createdAt });
    return requireArtifact(id);
  });
}

/** Never merges: a writer whose `expectedRevision` is stale fails, and has to read again. */
export function appendArtifactRevision(input: NewRevision & { expectedRevision: number }): ArtifactRevision {
  // One timestamp serves as the revision's creation time and the artifact's update time.
  const { artifactId, expectedRevision, sourceMessageId, createdAt = Date.now() } = input;
  // The transaction holds the write lock, so no other process gets between the comparison and the move.
  return transaction((db) => {
    const { currentRevision, conversationId } = requireArtifact(artifactId);
    if (currentRevision !== expectedRevision) throw revisionConflict(expectedRevision, currentRevision);
    // The message must belong to the artifact's own conversation. An artifact without a
    // conversation cannot take one at all and fails with 'sourceMessageId requires
    // conversationId'.
    if (sourceMessageId) assertProvenance(conversationId, sourceMessageId);
    const next = currentRevision + 1;
    insertRevision(next, { ...input, createdAt });
    // Moving the number is what makes the new revision current; after a stale writer's error it
    // still points to the old one.
    db.prepare('UPDATE artifacts SET current_revision = ?, updated_at = ? WHERE id = ?').run(
      next,
      createdAt,
      artifactId,
    );
    return requireRevision(artifactId, next);
  });
}

/** The artifact follows its newest message; a revision keeps the first that it was linked to. */
export function linkArtifactToMessage(artifactId: string, conversationId: string, messageId: string): void {
  transaction((db) => {
    // Confirms that the message exists in this conversation before either table is changed.
    assertProvenance(conversationId, messageId);
    // An artifact without a conversation is adopted by this one; an artifact of another
    // conversation does not match. MAX keeps the update time from moving backwards.
    const { changes } = db
      .prepare(
        `UPDATE artifacts
         SET conversation_id = @conversationId, source_message_id = @messageId, updated_at = MAX(updated_at, @now)
         WHERE id = @artifactId AND (conversation_id IS NULL OR conversation_id = @conversationId)`,
      )
      .run({ artifactId, conversationId, messageId, now: Date.now() });
    // Zero changes means either an unknown artifact or one owned by another conversation; the
    // error does not tell them apart.
    if (changes === 0) throw new Error(`artifact cannot be linked to message: ${artifactId}`);
    // Only unlinked revisions are filled. With revision 1 linked to 'first', a later link to
    // 'second' reaches revision 2 alone.
    db.prepare(
      'UPDATE artifact_revisions SET source_message_id = ? WHERE artifact_id = ? AND source_message_id IS NULL',
    ).run(messageId, artifactId);
  });
}

/**
 * Shared with the acceptance of proposals, so a stale revision is reported in the same words on
 * both paths.
 */
export function revisionConflict(expected: number, current: number): Error {
  return new Error(`artifact revision conflict: expected ${expected}, current ${current}`);
}

/**
 * Checks at run time, because a type can arrive as a plain string, and narrows it for the compiler
 * when it passes.
 */
export function assertArtifactType(type: string): asserts type is ArtifactType {
  if (!ARTIFACT_TYPES.some((known) => known === type)) throw new Error(`unsupported artifact type: ${type}`);
}

/**
 * Accepts no ids at all, a conversation alone, or a conversation with one of its messages. A
 * message alone is refused, since its owner could not be compared with anything.
 */
function assertProvenance(conversationId?: string, messageId?: string): void {
  const db = getDb();
  if (messageId && !conversationId) throw new Error('sourceMessageId requires conversationId');
  if (conversationId && !db.prepare('SELECT 1 FROM conversations WHERE id = ?').get(conversationId)) {
    throw new Error(`unknown conversation: ${conversationId}`);
  }
  if (!messageId) return;
  // `pluck` gives the bare owner id, and undefined when there is no such message, so the two
  // errors below stay distinct.
  const owner = db.prepare('SELECT conversation_id FROM messages WHERE id = ?').pluck().get(messageId);
  if (owner === undefined) throw new Error(`unknown source message: ${messageId}`);
  if (owner !== conversationId) throw new Error('source message does not belong to conversation');
}

/**
 * Expects to run inside the caller's transaction, after the message has been checked. Hash and
 * size are computed here from the content itself, so callers cannot pass values that disagree with
 * it.
 */
function insertRevision(revision: number, input: NewRevision & { createdAt: number }): void {
  getDb()
    .prepare(
      `INSERT INTO artifact_revisions (
        artifact_id, revision, content, content_sha256, size_bytes,
        actor_kind, actor_id, source_message_id, metadata_json, created_at
      ) VALUES (
        @artifactId, @revision, @content, @contentSha256, @sizeBytes,
        @actorKind, @actorId, @sourceMessageId, @metadata, @createdAt
      )`,
    )
    .run({
      ...input,
      revision,
      contentSha256: sha256Hex(input.content),
      sizeBytes: Buffer.byteLength(input.content),
      actorId: input.actorId,
      sourceMessageId: input.sourceMessageId,
      metadata: JSON.stringify(input.metadata ?? {}),
    });
}
