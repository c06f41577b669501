/*
 * Sends files through the whole ingest, from the request to the rows in the database, and checks
 * what is left after success, failure, cancel, deletion, re-index and an interrupted run. Jobs run
 * on after their request has returned, so the cases wait for a job's end or step in at a known
 * point, the second slice of a document, when part of it is already stored. The recurring rule is
 * that chunks, word index and vectors stay in step, so their row counts are compared together.
 */
import { execFileSync } from 'node:child_process';
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type IngestFile, type RagDocumentStatus, type Request, rag } from '#bridge';
import { getDb } from '#services/db';
import { listEvents } from '#services/event-log';
import { hostilePdf, pdfOf } from '#tests/documents';
import { notesOf, useLibrary } from '#tests/library';
import { countRows } from '#tests/transcripts';
import { getEmbeddingsService } from '../embeddings/service';
import { insertChunks, SLICE_SIZE } from '../store/chunks';
import { insertDocument } from '../store/documents';

const library = useLibrary();
const { desktop } = library;
/**
 * Returns as soon as the job is accepted, which gives a case the job's id while the work is still
 * going on.
 */
const submit = (...files: IngestFile[]) => desktop.call(rag.document.ingest, library.collectionId, files);
/**
 * The second table is a shadow table of the full-text index with one row for each indexed chunk.
 * Equal counts mean that no part of the index was left behind.
 */
const indexSizes = () => ['rag_chunks', 'rag_chunks_fts_docsize', 'rag_chunk_vec'].map((table) => countRows(table));

/**
 * Writing to a name again replaces the content under the same path, which is how a source file
 * changes between two ingests.
 */
function fileOf(name: string, content: string | Buffer = '') {
  const path = join(desktop.userData, name);
  writeFileSync(path, content);
  return { name, path };
}

/** Runs `work` when the second slice of the next document has been embedded, and the first is stored. */
function inSecondSlice(work: () => unknown): void {
  const service = getEmbeddingsService();
  // Taken before the spy replaces it. The first two calls are then intercepted, and later ones
  // reach the original. `finally` also waits for a promise that `work` returns, so the second
  // slice's vectors are held back until the intervention is complete.
  const embed = service.embed.bind(service);
  vi.spyOn(service, 'embed')
    .mockImplementationOnce(embed)
    .mockImplementationOnce((texts) => embed(texts).finally(work));
}

test('a file goes through its phases once, page by page, and is deleted with its whole index', async () => {
  // 17 characters 30 times are 510. Two such lines on the first page are too long for one chunk,
  // while the single line on the second page fits.
  const line = 'A dog and a car. '.repeat(30);
  const file = fileOf('a.pdf', pdfOf([[line, line], [line]]));
  const job = await submit(file);
  const { documentId } = (await library.ended(job))[0]!;
  const phases = library.eventsOf(job.jobId).map(({ phase, progress }) => `${phase} ${progress}`);
  expect(phases).toEqual(['loading 0.1', 'chunking 0.3', 'embedding 0.5', 'ready 1']);
  // The chunk index runs on across pages, but offsets begin again on each page: the third chunk
  // has index 2, page 2 and offset 0.
  const chunks = getDb().prepare('SELECT chunk_index, page, start_offset > 0 FROM rag_chunks').raw().all();
  expect(chunks).toEqual([
    [0, 1, 0],
    [1, 1, 1],
    [2, 2, 0],
  ]);
  expect(await library.documents()).toMatchObject([{ status: 'ready', chunkCount: 3, sourcePath: file.path }]);

  // The same content under another name is recognised. The job reports a single `ready` with the
  // existing document and its old name, and records no second completion.
  const again = await submit({ ...file, name: 'again' });
  expect(library.eventsOf(again.jobId)).toEqual([]);
  await library.ended(again);
  expect(library.eventsOf(again.jobId)).toMatchObject([{ phase: 'ready', documentId, displayName: 'a.pdf' }]);
  expect(listEvents({ type: 'rag.ingest.completed' })).toMatchObject([{ correlationId: job.jobId }]);
  expect(await desktop.call(rag.document.cancel, job.jobId)).toBe(false);

  // A second document, one chunk longer than a slice, must keep its whole index when the first one
  // is deleted.
  await library.ingest(notesOf(SLICE_SIZE + 1));
  expect(await desktop.call(rag.document.delete, documentId)).toBe(true);
  expect(indexSizes()).toEqual(Array(3).fill(SLICE_SIZE + 1));
  expect(await desktop.call(rag.collection.delete, library.collectionId)).toBe(true);
  expect([...indexSizes(), countRows('rag_documents')]).toEqual([0, 0, 0, 0]);
});

test('no failure stops the files that follow', async () => {
  const huge = fileOf('huge.txt');
  // One byte more than 500 MiB. Extending the file by `truncateSync` sets its size without writing
  // the content.
  truncateSync(huge.path, 524_288_001);
  const pipe = join(desktop.userData, 'pipe');
  // Nobody writes to this pipe, so an attempt to read it would block. It has to be refused for its
  // file type.
  execFileSync('mkfifo', [pipe]);
  const ends = await library.ingest(
    huge,
    { name: 'pipe', path: pipe },
    { name: 'odd', text: 'a', sourceKind: 'odd' as never },
    { name: 'binary', text: '\0' },
    { name: 'short', text: 'b' },
  );
  expect(ends.map(({ error }) => error?.slice(0, 18))).toEqual([
    ...['file exceeds inges', 'Not a regular file', 'CHECK constraint f', 'Buffer appears bin'],
    undefined,
  ]);
  // Three of the five leave no document. The binary one leaves its error, and the one-letter text
  // counts as ready although it yields no chunk. Sorting makes the comparison independent of the
  // list's order.
  expect((await library.documents()).map(({ status, statusDetail }) => `${status}: ${statusDetail}`).sort()).toEqual([
    'error: Buffer appears binary (NUL byte at offset 0)',
    'ready: no extractable content',
  ]);
});

test('a cancel ends the file in work, in its parser or half stored, and the job with it', async () => {
  const parsing = await submit(fileOf('slow.pdf', hostilePdf()), notesOf(1));
  // The first event shows that work on the slow file has begun, so the cancel does not merely hit
  // a job that is still waiting.
  await expect.poll(() => library.eventsOf(parsing.jobId)).toHaveLength(1);
  expect(await desktop.call(rag.document.cancel, parsing.jobId)).toBe(true);
  expect(await library.ended(parsing)).toMatchObject([{ error: 'cancelled' }]);

  // `embedding` is assigned on the next line. That works because the callback runs later, after
  // the submit has returned the job.
  inSecondSlice(() => desktop.call(rag.document.cancel, embedding.jobId));
  const embedding = await submit(notesOf(SLICE_SIZE + 1), notesOf(1));
  await library.ended(embedding);
  expect(await desktop.call(rag.document.cancel, embedding.jobId)).toBe(false);
  // Two jobs with two files each leave just two documents, because the second file of a cancelled
  // job is not begun.
  expect(await library.documents()).toMatchObject(Array(2).fill({ status: 'error', statusDetail: 'cancelled' }));
  // The first slice of the note had been stored by then, so zero rows mean that it was taken out
  // again.
  expect(indexSizes()).toEqual([0, 0, 0]);
});

test('a document that is deleted while it is indexed leaves nothing', async () => {
  // The callback's promise is awaited, so the document is gone before the ingest gets the second
  // slice's vectors and tries to go on.
  inSecondSlice(async () => desktop.call(rag.document.delete, (await library.documents())[0]!.id));
  expect(await library.ingest(notesOf(SLICE_SIZE + 1))).toMatchObject([{ error: 'document removed during ingest' }]);
  expect([...indexSizes(), countRows('rag_documents')]).toEqual([0, 0, 0, 0]);
});

test('a re-index replaces the old document only when it has succeeded', async () => {
  await library.ingest(fileOf('a.md', notesOf(2, 'car').text));
  const [old] = await library.documents();
  const reindex = async () => library.ended(await desktop.call(rag.document.reingest, old!.id));
  await desktop.call(rag.attachments.add, { conversationId: 'task', documentId: old!.id });
  fileOf('a.md', '\0');
  expect(await reindex()).toMatchObject([{ phase: 'error', documentId: '' }]);
  // After the failed attempt the old document is the same in each field but the time of its
  // update.
  expect(await library.documents()).toEqual([{ ...old, updatedAt: expect.any(Number) }]);

  fileOf('a.md', notesOf(SLICE_SIZE + 1).text);
  let meanwhile: unknown;
  // While the new version is half stored, a search must still find the two old chunks and nothing
  // of the new ones, and a second re-index of the same document must be refused.
  inSecondSlice(async () => {
    meanwhile = [await library.search('note'), await desktop.ask(rag.document.reingest, old!.id)];
  });
  const documentId = (await reindex())[0]!.documentId;
  expect(meanwhile).toMatchObject([{ lexHits: 2, vecHits: 2 }, { success: false }]);
  expect(await library.documents()).toMatchObject([{ id: documentId, status: 'ready' }]);
  // The attachment was made to the old document, and must now point to the one that replaced it.
  expect(await desktop.call(rag.attachments.list, 'task')).toMatchObject([{ documentId }]);
  expect(indexSizes()).toEqual(Array(3).fill(SLICE_SIZE + 1));
});

test('what an earlier run left half done is settled before the first list', async () => {
  const { collectionId } = library;
  // The rows are written directly, each with one chunk, to look like those of a run that stopped.
  // The first list then settles them: `queued` becomes ready with its chunk, `embedding` becomes
  // an error and loses it, and `stale` disappears.
  for (const status of ['queued', 'embedding', 'stale'] satisfies RagDocumentStatus[]) {
    const { id } = insertDocument({ collectionId, status, displayName: status, sourceKind: 'file', hashSha256: 'a' });
    insertChunks([{ documentId: id, collectionId, chunkIndex: 0, startOffset: 0, endOffset: 1, text: status }]);
  }
  expect((await library.documents()).sort((a, b) => a.chunkCount - b.chunkCount)).toMatchObject([
    { displayName: 'embedding', status: 'error', statusDetail: 'interrupted' },
    { displayName: 'queued', status: 'ready', chunkCount: 1 },
  ]);
  expect(getDb().prepare('SELECT text FROM rag_chunks').pluck().all()).toEqual(['queued']);
});

test('requests are checked before they change anything', async () => {
  // The order of the checks shows here as well: an unknown collection is reported only for files
  // that are well formed, and one bad file refuses the request although the file before it is
  // good.
  const refusals: [unknown, unknown[], string][] = [
    [rag.collection.create, [], 'createCollection: name is required'],
    [rag.collection.update, ['x'], 'updateCollection: no collection with id "x"'],
    [rag.document.ingest, ['x', []], 'files must be a non-empty array'],
    [rag.document.ingest, ['x', [null]], 'each file requires a name'],
    [rag.document.ingest, ['x', [notesOf(1), { name: 'b.md' }]], 'file "b.md": one of {path, text} is required'],
    [rag.document.ingest, ['x', [notesOf(1)]], 'submit: unknown collection "x"'],
    [rag.document.reingest, ['x'], 'not found'],
    [rag.attachments.add, [], 'conversationId is required'],
    [rag.autoAttach, [{ conversationId: 'x' }], 'filePath is required'],
    [rag.query.run, [{ query: ' ' }], 'query is required'],
    [rag.query.run, [{ query: 'a', collectionIds: [''] }], 'collectionIds must be a non-empty string array'],
  ];
  for (const [request, args, error] of refusals) {
    expect(await desktop.ask(request as Request<unknown[]>, ...args)).toEqual({ success: false, error });
  }
  // The one collection is the library's own, so the refused `create` has added none.
  expect(await desktop.call(rag.collection.list)).toHaveLength(1);
});
