/*
 * Answers the calls that come over the `rag` bridge, by passing them on to the stores, the
 * embeddings service, the ingest jobs and the retrieval. Arguments such as ids, files and queries
 * are checked here first, because the bridge's types do not hold at run time. Indexing is only
 * started from here: the caller gets a job id at once, and the outcome follows as progress events.
 * Changes to collections are also recorded in the event log.
 */
import {
  type Fields,
  type IngestFile,
  type LargeFile,
  type RagAttachmentInput,
  type RagCollection,
  rag,
} from '#bridge';
import { asString, handle, listOf, requiredText } from '#services/base';
import { getVecLoadError, isVecAvailable } from '#services/db';
import { recordEvent } from '#services/event-log';
import { ensureConversationCollection } from './conversation-collection';
import { EMBEDDING_CATALOG } from './embeddings/catalog';
import { getEmbeddingsService } from './embeddings/service';
import { cancelIngest, recoverIngests, submitIngest, submitReingest } from './ingest/jobs';
import { retrieveWithMeta } from './retrieval/retrieve';
import { addAttachment, listAttachments, removeAttachment } from './store/attachments';
import { getChunk } from './store/chunks';
import {
  createCollection,
  deleteCollection,
  getCollection,
  listCollections,
  updateCollection,
} from './store/collections';
import { deleteDocument, listDocuments } from './store/documents';
import { canStoreVectors } from './store/vectors';

/**
 * A collection younger than this counts as just created by the call that asked for it.
 */
const NEW_COLLECTION_MS = 5000;

export function registerRagHandlers(): void {
  const { collection, embedder, document, attachments } = rag;
  handle(rag.status, () => {
    // The extension is loaded with the database, which may not be open yet.
    canStoreVectors();
    return { vecAvailable: isVecAvailable(), vecError: getVecLoadError() };
  });

  handle(collection.list, listCollections);
  // The event is recorded only after the store has succeeded, since an error there leaves the line
  // first. `emitCollectionEvent` hands the collection back, which makes it the answer of the call.
  handle(collection.create, (input) => emitCollectionEvent('created', createCollection(input)));
  handle(collection.update, (id, patch) =>
    emitCollectionEvent('updated', updateCollection(requiredText(id, 'id'), patch ?? {})),
  );
  // The record is read before the deletion, because the event needs its name and project
  // afterwards. An unknown id, or a deletion that did not take place, answers false and records
  // nothing.
  handle(collection.delete, async (id) => {
    const old = getCollection(requiredText(id, 'id'));
    if (!old || !(await deleteCollection(old.id))) return false;
    emitCollectionEvent('deleted', old);
    return true;
  });

  handle(embedder.catalog, () => EMBEDDING_CATALOG);
  handle(embedder.active, () => ({ id: getEmbeddingsService().getActiveEmbedderId() }));
  handle(embedder.setActive, (id) => getEmbeddingsService().setActive(requiredText(id, 'id')));

  // Waits until the documents that an earlier run left unfinished are settled, so that the list
  // does not show them as still being indexed.
  handle(document.list, async (collectionId) => {
    await recoverIngests();
    return listDocuments(requiredText(collectionId, 'collectionId'));
  });
  // An unknown collection or a malformed file list fails this call itself. Trouble with a single
  // file comes later, as an "error" progress event of the job.
  handle(document.ingest, (collectionId, files) => ({
    jobId: submitIngest(requiredText(collectionId, 'collectionId'), readFiles(files)),
  }));
  handle(document.reingest, async (id) => ({ jobId: await submitReingest(requiredText(id, 'documentId')) }));
  handle(document.delete, (id) => deleteDocument(requiredText(id, 'documentId')));
  // Stops the whole job, so the files that are still waiting in it are not indexed either.
  handle(document.cancel, (id) => cancelIngest(requiredText(id, 'jobId')));
  handle(rag.chunk.get, (id) => {
    const chunk = getChunk(requiredText(id, 'chunkId'));
    if (!chunk) throw new Error('not found');
    return chunk;
  });

  handle(attachments.list, (id) => listAttachments(requiredText(id, 'conversationId')));
  handle(attachments.add, (input) => addAttachment(readAttachment(input)));
  handle(attachments.remove, (input) => removeAttachment(readAttachment(input)));
  handle(rag.autoAttach, autoAttach);

  // A `topN` that is not a number is dropped instead of refused, which leaves the choice to the
  // retrieval.
  handle(rag.query.run, (input) => {
    requiredText(input?.query, 'query');
    const { query, collectionIds, topN } = input;
    if (listOf(collectionIds).length === 0 || !collectionIds.every(asString)) {
      throw new Error('collectionIds must be a non-empty string array');
    }
    return retrieveWithMeta({ query, collectionIds, topN: typeof topN === 'number' ? topN : undefined });
  });
}

/** Indexes a file that is too large for a message into the task's own collection. */
function autoAttach(input?: LargeFile) {
  const conversationId = requiredText(input?.conversationId, 'conversationId');
  const path = asString(input?.filePath);
  if (!path) throw new Error('filePath is required');
  const collection = ensureConversationCollection(conversationId);
  // `ensureConversationCollection` does not say whether it made the collection, so its age
  // decides: one that is 200 ms old is announced, one from a minute ago is not.
  if (Date.now() - collection.createdAt < NEW_COLLECTION_MS) {
    emitCollectionEvent('created', collection, { auto: true, conversationId });
  }
  const collectionId = collection.id;
  addAttachment({ conversationId, collectionId });
  return { jobId: submitIngest(collectionId, [{ path, name: asString(input?.displayName) ?? path }]), collectionId };
}

/**
 * One bad entry refuses the whole list before any job starts. The entries are built anew, so
 * fields other than these four do not get through. When both are given, the path wins over the
 * text.
 */
function readFiles(files: IngestFile[]): IngestFile[] {
  if (listOf(files).length === 0) throw new Error('files must be a non-empty array');
  return files.map((file) => {
    if (!asString(file?.name)) throw new Error('each file requires a name');
    const { name, path, text, sourceKind } = file;
    if (asString(path)) return { name, path, sourceKind };
    // Tested by type and not by content, so an empty paste is accepted. It ends as a document
    // without chunks.
    if (typeof text === 'string') return { name, text, sourceKind };
    throw new Error(`file "${name}": one of {path, text} is required`);
  });
}

/**
 * Only the conversation is required here; the other two ids may be undefined.
 */
function readAttachment(input?: RagAttachmentInput): RagAttachmentInput {
  return {
    conversationId: requiredText(input?.conversationId, 'conversationId'),
    collectionId: asString(input?.collectionId),
    documentId: asString(input?.documentId),
  };
}

/**
 * Answers the collection unchanged, for handlers that return it. `more` is spread last into the
 * payload, as for the `auto` mark of a collection made by `autoAttach`.
 */
function emitCollectionEvent(change: 'created' | 'updated' | 'deleted', collection: RagCollection, more?: Fields) {
  const { id: collectionId, name, embedderId, workspacePath, projectId } = collection;
  recordEvent({
    type: `rag.collection.${change}`,
    actorKind: 'user',
    entityKind: 'rag-collection',
    entityId: collectionId,
    projectId,
    workspacePath,
    payload: { collectionId, name, embedderId, workspacePath, projectId, ...more },
  });
  return collection;
}
