/*
 * Describes the rows of the artifact tables and maps them to the camelCase bridge types. Nullable
 * columns become undefined, and JSON text columns are parsed into plain field objects. Revisions,
 * annotations and proposals share their author columns, which `actorOf` translates for all three.
 * The mappers work on the row alone and never touch the database.
 */
import type {
  Artifact,
  ArtifactActor,
  ArtifactActorKind,
  ArtifactAnnotation,
  ArtifactEditProposal,
  ArtifactRevision,
  Fields,
} from '#bridge';
import { fieldsOf, parseJson } from '#services/base';

/**
 * Typing for `SELECT *` results. Nothing compares it with the table at run time, so a renamed
 * column has to be changed here and in the mapper as well.
 */
export interface ArtifactRow {
  id: string;
  conversation_id: string | null;
  source_message_id: string | null;
  source_kind: Artifact['sourceKind'];
  source_key: string | null;
  artifact_type: Artifact['artifactType'];
  title: string;
  sandbox_policy: Artifact['sandboxPolicy'];
  current_revision: number;
  export_filename: string | null;
  export_mime_type: string | null;
  export_metadata_json: string;
  provenance_json: string;
  created_at: number;
  updated_at: number;
}

/**
 * The author columns that the three row types below have in common, which lets `actorOf` accept
 * any of them.
 */
interface AuthoredRow {
  artifact_id: string;
  actor_kind: ArtifactActorKind;
  actor_id: string | null;
  created_at: number;
}

export interface RevisionRow extends AuthoredRow {
  revision: number;
  content: string;
  content_sha256: string;
  /**
   * UTF-8 bytes, not string length: 'é😀' has a length of 3 and is stored with 6.
   */
  size_bytes: number;
  source_message_id: string | null;
  metadata_json: string;
}

export interface AnnotationRow extends AuthoredRow {
  id: string;
  revision: number;
  /**
   * Null when the note covers no range; a proposal's offsets, in contrast, are never null.
   */
  start_offset: number | null;
  end_offset: number | null;
  body: string;
  status: ArtifactAnnotation['status'];
  updated_at: number;
}

export interface ProposalRow extends AuthoredRow {
  id: string;
  base_revision: number;
  start_offset: number;
  end_offset: number;
  replacement: string;
  /**
   * The complete text after the edit, not just the fragment. Acceptance appends it as it stands,
   * without computing it again.
   */
  proposed_content: string;
  rationale: string | null;
  status: ArtifactEditProposal['status'];
  /**
   * Filled on acceptance only; it stays null for pending, rejected and conflicting proposals.
   */
  accepted_revision: number | null;
  updated_at: number;
}

export function rowToArtifact(row: ArtifactRow): Artifact {
  // The metadata and provenance columns hold JSON text and are parsed on every read, so each call
  // returns fresh objects.
  return {
    id: row.id,
    conversationId: row.conversation_id ?? undefined,
    sourceMessageId: row.source_message_id ?? undefined,
    sourceKind: row.source_kind,
    sourceKey: row.source_key ?? undefined,
    artifactType: row.artifact_type,
    title: row.title,
    sandboxPolicy: row.sandbox_policy,
    currentRevision: row.current_revision,
    exportFilename: row.export_filename ?? undefined,
    exportMimeType: row.export_mime_type ?? undefined,
    exportMetadata: parseFields(row.export_metadata_json),
    provenance: parseFields(row.provenance_json),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

export function rowToRevision(row: RevisionRow): ArtifactRevision {
  return {
    artifactId: row.artifact_id,
    revision: row.revision,
    content: row.content,
    contentSha256: row.content_sha256,
    sizeBytes: row.size_bytes,
    ...actorOf(row),
    sourceMessageId: row.source_message_id ?? undefined,
    metadata: parseFields(row.metadata_json),
    createdAt: row.created_at,
  };
}

export function rowToAnnotation(row: AnnotationRow): ArtifactAnnotation {
  // `??` keeps a start offset of 0, a range at the very beginning, which `||` would turn into
  // undefined.
  return {
    id: row.id,
    artifactId: row.artifact_id,
    revision: row.revision,
    startOffset: row.start_offset ?? undefined,
    endOffset: row.end_offset ?? undefined,
    body: row.body,
    ...actorOf(row),
    status: row.status,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

export function toProposal(row: ProposalRow): ArtifactEditProposal {
  return {
    id: row.id,
    artifactId: row.artifact_id,
    baseRevision: row.base_revision,
    startOffset: row.start_offset,
    endOffset: row.end_offset,
    replacement: row.replacement,
    proposedContent: row.proposed_content,
    rationale: row.rationale ?? undefined,
    ...actorOf(row),
    status: row.status,
    acceptedRevision: row.accepted_revision ?? undefined,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

/**
 * The result is spread into the mapped object, so the author's fields sit beside the others and
 * not in a nested object.
 */
function actorOf(row: AuthoredRow): ArtifactActor {
  return { actorKind: row.actor_kind, actorId: row.actor_id ?? undefined };
}

/**
 * JSON that is valid but no object reads as empty: both '[1]' and 'null' give {}. Callers can
 * therefore look up keys without checking the shape first.
 */
function parseFields(json: string): Fields {
  return fieldsOf(parseJson(json));
}
