/*
 * Keeps the collections of the knowledge library, one record each, with its own chunk size and
 * overlap. Creating and updating both end in `save`, which writes the whole record in one upsert,
 * while reads share one column list. Each access hands `withFallback` two functions, one for the
 * tables and one for the lists in memory, and a change to one needs the same change in the other.
 * Deleting is asynchronous, because the documents go one at a time before the collection itself
 * does.
 */
import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { RagCollection, RagCollectionInput } from '#bridge';
import { asString, trimmedText } from '#services/base';
import { transaction } from '#services/db';
import { readRagSettings } from '../rag-settings';
import { deleteDocument, listDocuments } from './documents';
import { lastUpdatedFirst, removeWhere, withFallback } from './fallback';
import { queryRecords } from './rows';
import { deleteVectors } from './vectors';

/**
 * `queryRecords` names fields after columns, so a column without its alias would reach callers as
 * `embedder_id` and leave `embedderId` absent.
 */
const SELECT = `SELECT id, name, description, embedder_id AS embedderId, chunk_size AS chunkSize,
  chunk_overlap AS chunkOverlap, workspace_path AS workspacePath, project_id AS projectId,
  created_at AS createdAt, updated_at AS updatedAt FROM rag_collections`;

/**
 * `created_at` is missing from the update part, so the first insert fixes it.
 */
const UPSERT = `INSERT INTO rag_collections (id, name, description, embedder_id, chunk_size, chunk_overlap,
    workspace_path, project_id, created_at, updated_at)
  VALUES (@id, @name, @description, @embedderId, @chunkSize, @chunkOverlap,
    @workspacePath, @projectId, @createdAt, @updatedAt)
  ON CONFLICT (id) DO UPDATE SET name = @name, description = @description, embedder_id = @embedderId,
    chunk_size = @chunkSize, chunk_overlap = @chunkOverlap, workspace_path = @workspacePath, project_id = @projectId,
    updated_at = @updatedAt`;

/**
 * The settings give the chunk sizes only where the input has none: `save` takes the input again as
 * a patch, and there a `chunkSize` of 0 wins over the default.
 */
export function createCollection(input: RagCollectionInput): RagCollection {
  if (!trimmedText(input?.name)) throw new Error('createCollection: name is required');
  if (!asString(input.embedderId)) throw new Error('createCollection: embedderId is required');
  const { chunkSize, chunkOverlap } = readRagSettings();
  const { name, embedderId } = input;
  const now = Date.now();
  return save({ id: randomUUID(), name, embedderId, chunkSize, chunkOverlap, createdAt: now, updatedAt: now }, input);
}

export function updateCollection(id: string, patch: Partial<RagCollectionInput>): RagCollection {
  const old = getCollection(id);
  if (!old) throw new Error(`updateCollection: no collection with id "${id}"`);
  return save({ ...old, updatedAt: Date.now() }, patch);
}

/** An empty or null value clears an optional field, and leaves a required one as it is. */
function save(old: RagCollection, patch: Partial<RagCollectionInput>): RagCollection {
  // These defaults step in for undefined alone. Null or '' passes through and becomes undefined
  // below, which clears the field.
  const { description = old.description, workspacePath = old.workspacePath, projectId = old.projectId } = patch;
  // All keys are present, even when undefined, because the upsert names each as a parameter.
  const collection = {
    ...old,
    name: trimmedText(patch.name) || old.name,
    description: trimmedText(description) || undefined,
    embedderId: patch.embedderId ?? old.embedderId,
    chunkSize: patch.chunkSize ?? old.chunkSize,
    chunkOverlap: patch.chunkOverlap ?? old.chunkOverlap,
    workspacePath: workspacePath || undefined,
    projectId: projectId || undefined,
  };
  withFallback(
    (db) => void db.prepare(UPSERT).run(collection),
    ({ collections }) => {
      // Removing first makes this an upsert as well: for a new id nothing goes.
      removeWhere(collections, ({ id }) => id === old.id);
      // The caller receives `collection` itself, so the list holds a copy.
      collections.push({ ...collection });
    },
  );
  return collection;
}

export function listCollections(): RagCollection[] {
  return withFallback(
    () => queryRecords(`${SELECT} ORDER BY updated_at DESC`),
    ({ collections }) => lastUpdatedFirst(collections),
  );
}

export function getCollection(id: string): RagCollection | null {
  return withFallback(
    () => queryRecords<RagCollection>(`${SELECT} WHERE id = @id`, { id })[0] ?? null,
    ({ collections }) => collections.find((collection) => collection.id === id) ?? null,
  );
}

/** Document by document, with pauses. The last step takes along what was ingested meanwhile. */
export async function deleteCollection(id: string): Promise<boolean> {
  // The list is read once, so a document added during the pauses is not in it.
  for (const document of listDocuments(id)) {
    await deleteDocument(document.id);
    await nextTurn();
  }
  const lateChunks = 'SELECT rowid FROM rag_chunks WHERE collection_id = ?';
  return withFallback(
    () =>
      transaction((db) => {
        // A vector knows its chunk only by row id, so these ids are read and used before the
        // collection's row goes.
        deleteVectors(db, db.prepare<[string], number>(lateChunks).pluck().all(id));
        return db.prepare('DELETE FROM rag_collections WHERE id = ?').run(id).changes > 0;
      }),
    ({ collections, documents, chunks }) => {
      removeWhere(chunks, ({ collectionId }) => collectionId === id);
      removeWhere(documents, ({ collectionId }) => collectionId === id);
      return removeWhere(collections, (collection) => collection.id === id) > 0;
    },
  );
}
