// One file's way into a collection. Its chunks are stored slice by slice, and no search sees them before the
// document is "ready". Every status is stored before its progress event is sent.

import { extname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type Fields, type IngestFile, type IngestProgress, type RagDocument, type RagPassage, rag } from '#bridge';
import { errorMessage, fitText, push } from '#services/base';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { chunkInSteps } from '../chunker/chunk';
import { backfillVectors, embedPassages } from '../embeddings/backfill';
import { deleteChunksForDocument, insertChunks, SLICE_SIZE } from '../store/chunks';
import { getCollection } from '../store/collections';
import {
  deleteDocument,
  findDocumentByHash,
  insertDocument,
  replaceDocument,
  updateDocument,
} from '../store/documents';
import { canStoreVectors, storedEmbedderId } from '../store/vectors';
import { type LoadedDocument, loadDocument, loadFromBuffer } from './loaders';
import { describeSource } from './source';

const MAX_DETAIL_CHARS = 1024;
const CHUNKER_STEPS_AT_ONCE = 64;
/**
 * Fixed marks, not a measured share: the value stays at 0.5 while all the slices are embedded and
 * stored.
 */
const PROGRESS = { loading: 0.1, chunking: 0.3, embedding: 0.5, ready: 1, error: 0 };

export interface IngestJob {
  jobId: string;
  collectionId: string;
  /** Its reason is what a stopped document reads. */
  signal: AbortSignal;
  /** In a re-index, the old record as it was before. It is searched until the new one is ready. */
  replaces?: RagDocument;
}

interface FileRun extends IngestJob {
  file: IngestFile;
  startedAt: number;
  /** Empty until there is a record. */
  documentId: string;
}

/** Never fails, and ends with one "ready" or one "error" event. */
export async function runOneFile(job: IngestJob, file: IngestFile): Promise<void> {
  // `ingest` writes the new record's id into this same object, and that is how `failDoc` learns
  // whether there is a record to settle.
  const run = { ...job, file, startedAt: Date.now(), documentId: '' };
  try {
    await ingest(run);
  } catch (error) {
    // After an abort, the error caught may be any that the stopped step threw. The reason of the
    // signal, such as "cancelled", is reported in its place.
    await failDoc(run, errorMessage(job.signal.aborted ? job.signal.reason : error));
  }
}

async function ingest(run: FileRun): Promise<void> {
  const { collectionId, file, signal, replaces } = run;
  const source = await describeSource(file);
  // The same content is not indexed twice in a collection, but only a finished twin counts.
  // `submitReingest` has set the old record to "queued", so an unchanged file does not pass for
  // its own twin.
  const twin = findDocumentByHash(collectionId, source.hashSha256);
  if (twin?.status === 'ready') {
    if (replaces) await replaceDocument(replaces.id, twin.id, {});
    const { id: documentId, displayName, chunkCount } = twin;
    // There is no record for this run, so the event carries the id, name and count of the twin.
    return emitProgress(run, 'ready', { documentId, displayName, chunkCount });
  }

  // The id is kept at once, so any later failure can be written into the record.
  run.documentId = insertDocument({ ...source, collectionId, displayName: file.name, status: 'loading' }).id;
  emitJobEvent(run, 'started', { collectionId, sourceKind: source.sourceKind, bytes: source.bytes });
  emitProgress(run, 'loading');
  signal.throwIfAborted();
  const loaded = await (file.path
    ? loadDocument(file.path, signal)
    : loadFromBuffer(file.name, Buffer.from(file.text ?? '')));

  // A text is loaded without regard to the signal, so a cancel during the loading is noticed here.
  signal.throwIfAborted();
  // Looked up only now, because the collection may have been deleted while the file was loading.
  // It also brings the chunk sizes.
  const collection = getCollection(collectionId);
  if (!collection) throw new Error('collection removed during ingest');
  advance(run, 'chunking');
  const passages = await cutIntoPassages(run, loaded, source.sourceKind, collection);
  const chunkCount = passages.length;
  if (chunkCount > 0) {
    advance(run, 'embedding', chunkCount);
    await embedAndStore(run, passages);
  }

  // The last point at which a cancel still stops the document. A file without passages comes here
  // directly and becomes ready with zero chunks and a detail that says why.
  signal.throwIfAborted();
  const statusDetail = chunkCount > 0 ? null : 'no extractable content';
  const ready = { status: 'ready', statusDetail, chunkCount, ingestedAt: Date.now() } as const;
  // In a re-index the final fields are handed over together with the swap, so the new record is
  // not marked ready in a step of its own while the old one is still there.
  if (replaces) await replaceDocument(replaces.id, run.documentId, ready);
  else updateOwn(run, ready);
  emitProgress(run, 'ready', { chunkCount });
  emitJobEvent(run, 'completed', { collectionId, chunkCount, durationMs: Date.now() - run.startedAt });
}

async function cutIntoPassages(
  { file, signal }: FileRun,
  { mime, parts }: LoadedDocument,
  sourceKind: RagDocument['sourceKind'],
  options: { chunkSize: number; chunkOverlap: number },
): Promise<RagPassage[]> {
  const extension = extname(file.path || file.name);
  const passages: RagPassage[] = [];
  let steps = 0;
  // Each part is cut on its own, so no passage runs across two pages of a PDF.
  for (const part of parts) {
    for (const passage of chunkInSteps({ ...part, sourceKind, mime, extension }, options)) {
      if (passage) passages.push(passage);
      // A step without a passage counts too, so long stretches that yield nothing still let other
      // work run. With the signal, the wait rejects after an abort, which makes every 64th step a
      // point to cancel.
      if (++steps % CHUNKER_STEPS_AT_ONCE === 0) await nextTurn(undefined, { signal });
    }
  }
  return passages;
}

/** Without a model the chunks are stored all the same, and get their vectors later. */
async function embedAndStore(run: FileRun, passages: RagPassage[]): Promise<void> {
  const { documentId, collectionId, signal } = run;
  let canEmbed = canStoreVectors();
  let isComplete = true;
  // Answers undefined, so the slice at hand is stored without vectors, and the later slices no
  // longer ask the model. After an abort it stays silent, because the check that follows ends the
  // ingest.
  function giveUp(error: unknown): undefined {
    if (!signal.aborted) console.warn('[rag-ingest] going on without vectors:', errorMessage(error));
    canEmbed = false;
  }

  for (let start = 0; start < passages.length; start += SLICE_SIZE) {
    await nextTurn();
    const slice = passages
      .slice(start, start + SLICE_SIZE)
      .map((passage, index) => ({ ...passage, documentId, collectionId, chunkIndex: start + index }));
    const embedded = canEmbed ? await embedPassages(slice, signal).catch(giveUp) : undefined;
    signal.throwIfAborted();
    // The empty patch serves to test that the record still exists. Nothing is awaited between this
    // and the insert, so no deletion handled on this thread can slip in and leave chunks without a
    // document.
    updateOwn(run, {});
    insertChunks(slice, embedded);
    // Once false, it stays false. Vectors from a model other than the stored one also count as
    // incomplete, which can happen when the model is changed between slices.
    isComplete &&= embedded !== undefined && embedded.embedderId === storedEmbedderId();
  }
  if (!isComplete) backfillVectors();
}

/**
 * The order matters: a cancelled run stores nothing, and a run whose record is gone throws before
 * it sends an event.
 */
function advance(run: FileRun, status: 'chunking' | 'embedding', chunkCount?: number): void {
  run.signal.throwIfAborted();
  updateOwn(run, { status, chunkCount: chunkCount ?? 0 });
  emitProgress(run, status, { chunkCount });
}

/** Ends the ingest when the user has deleted the document, or its collection. */
function updateOwn({ documentId }: FileRun, patch: Parameters<typeof updateDocument>[1]): void {
  if (!updateDocument(documentId, patch)) throw new Error('document removed during ingest');
}

/**
 * A failed re-index gives the old record back the three fields that `submitReingest` overwrote,
 * and drops the new record. Any other record is marked as failed and loses its chunks. Without a
 * record only the events remain. Errors of the store are caught here, since `runOneFile` has
 * nothing around this call that would catch them.
 */
async function failDoc(run: FileRun, reason: string): Promise<void> {
  const { documentId, collectionId, file, signal, replaces } = run;
  try {
    if (replaces) {
      const { id, status, statusDetail, chunkCount } = replaces;
      updateDocument(id, { status, statusDetail, chunkCount });
      await deleteDocument(documentId);
    } else if (documentId) {
      const statusDetail = fitText(reason, MAX_DETAIL_CHARS);
      updateDocument(documentId, { status: 'error', statusDetail, chunkCount: 0 });
      await deleteChunksForDocument(documentId);
    }
  } catch (error) {
    console.error('[rag-ingest] a failed document is left for the next start:', errorMessage(error));
  }
  // A failed re-index leaves no record that could show why. Without an id, the interface tells the user itself.
  emitProgress(run, 'error', { error: reason, ...(replaces && !signal.aborted && { documentId: '' }) });
  // The collection and the path are added only when there is no record to look them up in. A
  // cancel is marked as such and carries no error preview.
  emitJobEvent(run, 'failed', {
    ...(!documentId && { collectionId, sourcePath: file.path }),
    durationMs: Date.now() - run.startedAt,
    ...(signal.aborted ? { cancelled: true } : { errorPreview: boundedJsonPreview(reason) }),
  });
}

/**
 * `more` is spread last so that it can override the id and the name, as the twin and the failed
 * re-index need.
 */
function emitProgress(run: FileRun, phase: IngestProgress['phase'], more?: Partial<IngestProgress>): void {
  const { jobId, documentId, file } = run;
  push(rag.document.onProgress, {
    jobId,
    documentId,
    displayName: file.name,
    phase,
    progress: PROGRESS[phase],
    ...more,
  });
}

/**
 * All files of a job share the correlation id. An empty document id becomes undefined, so that no
 * event points to a blank entity.
 */
function emitJobEvent({ jobId, file, ...run }: FileRun, step: 'started' | 'completed' | 'failed', more: Fields): void {
  const documentId = run.documentId || undefined;
  recordEvent({
    type: `rag.ingest.${step}`,
    actorKind: 'user',
    severity: step === 'failed' ? 'error' : 'info',
    correlationId: jobId,
    entityKind: 'rag-document',
    entityId: documentId,
    payload: { jobId, documentId, displayName: file.name, ...more },
  });
}
