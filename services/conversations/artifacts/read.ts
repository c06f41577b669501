/*
 * Looks up artifacts, revisions and annotations and turns their rows into bridge types. The get
 * and find functions answer undefined for a missing row; the require functions build on them and
 * throw instead. `readArtifact` settles on one revision number first, then uses it for both the
 * content and the annotations, so the two belong together.
 */
import type { Artifact, ArtifactAnnotation, ArtifactReading, ArtifactRevision, ArtifactSourceKind } from '#bridge';
import { getDb } from '#services/db';
import {
  type AnnotationRow,
  type ArtifactRow,
  type RevisionRow,
  rowToAnnotation,
  rowToArtifact,
  rowToRevision,
} from './rows';

export function getArtifact(id: string): Artifact | undefined {
  const row = getDb().prepare<[string], ArtifactRow>('SELECT * FROM artifacts WHERE id = ?').get(id);
  return row && rowToArtifact(row);
}

export function requireArtifact(id: string): Artifact {
  const artifact = getArtifact(id);
  if (!artifact) throw new Error(`unknown artifact: ${id}`);
  return artifact;
}

/**
 * An artifact stored without a source key has NULL there, which `=` never matches, so it cannot be
 * found this way.
 */
export function findArtifactBySource(sourceKind: ArtifactSourceKind, sourceKey: string): Artifact | undefined {
  const row = getDb()
    .prepare<[string, string], ArtifactRow>('SELECT * FROM artifacts WHERE source_kind = ? AND source_key = ?')
    .get(sourceKind, sourceKey);
  return row && rowToArtifact(row);
}

export function getArtifactRevision(artifactId: string, revision: number): ArtifactRevision | undefined {
  const row = getDb()
    .prepare<[string, number], RevisionRow>('SELECT * FROM artifact_revisions WHERE artifact_id = ? AND revision = ?')
    .get(artifactId, revision);
  return row && rowToRevision(row);
}

export function requireRevision(artifactId: string, revision: number): ArtifactRevision {
  const found = getArtifactRevision(artifactId, revision);
  if (!found) throw new Error('artifact revision not found');
  return found;
}

/**
 * Oldest first. Annotations belong to one revision, so a note on revision 1 is not listed for
 * revision 2.
 */
function listArtifactAnnotations(artifactId: string, revision: number): ArtifactAnnotation[] {
  return getDb()
    .prepare<[string, number], AnnotationRow>(
      'SELECT * FROM artifact_annotations WHERE artifact_id = ? AND revision = ? ORDER BY created_at, id',
    )
    .all(artifactId, revision)
    .map(rowToAnnotation);
}

/** The artifact at the given revision, else at its current one. */
export function readArtifact(artifactId: string, revisionNumber?: number): ArtifactReading {
  const artifact = requireArtifact(artifactId);
  // Only a missing number falls back to the current revision. A 0 is looked up as given and ends
  // in the error below, since numbering starts at 1.
  const wanted = revisionNumber ?? artifact.currentRevision;
  const revision = getArtifactRevision(artifactId, wanted);
  if (!revision) throw new Error(`unknown artifact revision: ${artifactId}@${wanted}`);
  return { artifact, revision, annotations: listArtifactAnnotations(artifactId, wanted) };
}
