import { randomUUID } from 'node:crypto';
import type { RagCollection, RagCollectionInput } from '#bridge';
import { asString } from '#services/base';
import { getDb } from '#services/db';
import { queryRecord } from './rows';

const DEFAULT_CHUNK_SIZE = 800;
const DEFAULT_CHUNK_OVERLAP = 100;

const COLUMNS = `id, name, description, embedder_id AS embedderId, chunk_size AS chunkSize,
  chunk_overlap AS chunkOverlap, workspace_path AS workspacePath, project_id AS projectId,
  created_at AS createdAt, updated_at AS updatedAt`;

export function createCollection(input: RagCollectionInput): RagCollection {
  const name = asString(input?.name)?.trim();
  if (!name) throw new Error('createCollection: name is required');
  if (!asString(input.embedderId)) throw new Error('createCollection: embedderId is required');
  const now = Date.now();
  const collection = {
    id: randomUUID(),
    name,
    description: input.description?.trim() || undefined,
    embedderId: input.embedderId,
    chunkSize: input.chunkSize ?? DEFAULT_CHUNK_SIZE,
    chunkOverlap: input.chunkOverlap ?? DEFAULT_CHUNK_OVERLAP,
    workspacePath: input.workspacePath || undefined,
    projectId: input.projectId || undefined,
    createdAt: now,
    updatedAt: now,
  };
  getDb()
    .prepare(
      `INSERT INTO rag_collections (id, name, description, embedder_id, chunk_size, chunk_overlap, workspace_path,
         project_id, created_at, updated_at)
       VALUES (@id, @name, @description, @embedderId, @chunkSize, @chunkOverlap, @workspacePath,
         @projectId, @createdAt, @updatedAt)`,
    )
    .run(collection);
  return collection;
}

/** Names are not unique: the collection updated last wins. */
export function findCollectionByName(name: string): RagCollection | null {
  return queryRecord(`SELECT ${COLUMNS} FROM rag_collections WHERE name = @name ORDER BY updated_at DESC`, { name });
}
