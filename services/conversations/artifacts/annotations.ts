/*
 * Stores a note on one revision of an artifact, either on the whole revision or on a range of its
 * text. The revision is loaded first, because the range is checked against that revision's own
 * content. The inserted row comes back from the same statement and is converted for the caller.
 */
import { randomUUID } from 'node:crypto';
import type { ArtifactActor, ArtifactAnnotation, ArtifactAnnotationInput } from '#bridge';
import { transaction } from '#services/db';
import { requireRevision } from './read';
import { type AnnotationRow, rowToAnnotation } from './rows';

const INSERT_SQL = `
  INSERT INTO artifact_annotations (
    id, artifact_id, revision, start_offset, end_offset, body, actor_kind, actor_id, created_at, updated_at
  ) VALUES (@id, @artifactId, @revision, @start, @end, @body, @actorKind, @actorId, @now, @now)
  RETURNING *
`;

export function createArtifactAnnotation(input: ArtifactAnnotationInput, actor: ArtifactActor): ArtifactAnnotation {
  const { artifactId, revision, startOffset: start = null, endOffset: end = null } = input;
  const { content } = requireRevision(artifactId, revision);
  const body = input.body.trim();
  if (!body) throw new Error('annotation body is required');
  if ((start === null) !== (end === null)) throw new Error('annotation range must be complete');
  if (start !== null && end !== null && !isRangeOf(content, start, end)) {
    throw new Error('annotation range is outside the revision');
  }
  // `...actor` comes after `actorId: null`, so an actor without that key is stored with null.
  const values = { id: randomUUID(), artifactId, revision, start, end, body, actorId: null, ...actor, now: Date.now() };
  const row = transaction((db) => db.prepare(INSERT_SQL).get(values));
  return rowToAnnotation(row as AnnotationRow);
}

/**
 * Offsets count UTF-16 units and may equal the length: 'abc😀' has length 5, so 3 to 5 covers the
 * emoji and 5 to 5 is an empty range at the end.
 */
export function isRangeOf(content: string, start: number, end: number): boolean {
  return Number.isInteger(start) && Number.isInteger(end) && 0 <= start && start <= end && end <= content.length;
}
