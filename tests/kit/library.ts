/*
 * Drives ingestion and search through the desktop's requests, on one `library` object that all
 * tests of a file share. Its `collectionId` is replaced before each test, so the methods read it
 * when they are called. Ingestion is followed by progress events, picked out by job id, while
 * stored vectors are read straight from the database.
 */
import { afterEach, beforeEach, expect } from 'vitest';
import { DEFAULT_EMBEDDER_ID, type IngestFile, rag } from '#bridge';
import { getDb } from '#services/db';
import { getEmbeddingsService, interruptIngests, registerRagHandlers } from '#services/knowledge';
import { useDatabase } from './database';
import { installTinyModel } from './tiny-model';

/** `useDatabase` with the library's requests, the tiny model and one empty collection. */
export function useLibrary() {
  const desktop = useDatabase();
  const library = {
    desktop,
    collectionId: '',
    newCollection: async () =>
      (await desktop.call(rag.collection.create, { name: 'Notes', embedderId: DEFAULT_EMBEDDER_ID })).id,
    eventsOf: (jobId: string) => desktop.received(rag.document.onProgress).filter((event) => event.jobId === jobId),
    /** Waits until so many files of the job have ended, and answers their last events. */
    async ended({ jobId }: { jobId: string }, files = 1) {
      const ends = () => library.eventsOf(jobId).filter(({ phase }) => phase === 'ready' || phase === 'error');
      // The count must match exactly. A file that failed counts too, so the caller has to look at
      // the phase.
      await expect.poll(ends, { timeout: 100_000 }).toHaveLength(files);
      return ends();
    },
    async ingest(...files: IngestFile[]) {
      return library.ended(await desktop.call(rag.document.ingest, library.collectionId, files), files.length);
    },
    documents: () => desktop.call(rag.document.list, library.collectionId),
    search: (query: string) => desktop.call(rag.query.run, { query, collectionIds: [library.collectionId] }),
  };
  beforeEach(async () => {
    installTinyModel(desktop.userData);
    registerRagHandlers();
    library.collectionId = await library.newCollection();
  });
  afterEach(async () => {
    // Ingests stop first, as one still running could need the embeddings service.
    await interruptIngests();
    getEmbeddingsService().dispose();
  });
  return library;
}

export function storedVectors(): Float32Array[] {
  const blobs = getDb().prepare<[], Buffer>('SELECT embedding FROM rag_chunk_vec ORDER BY chunk_rowid').pluck().all();
  // The copy has a buffer of its own that starts at offset 0, where a Buffer may be a slice of a
  // larger one. Four bytes make one number: 1536 bytes give 384.
  return blobs.map((blob) => new Float32Array(Uint8Array.from(blob).buffer));
}

/** A Markdown file that gives this many chunks. */
export function notesOf(chunks: number, topic = 'dog'): IngestFile {
  const section = (index: number) => `# Note ${index}\nThis short section is long enough to tell about a ${topic}.\n`;
  return { name: `${topic}.md`, text: Array.from({ length: chunks }, (_, index) => section(index)).join('') };
}
