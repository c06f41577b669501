/*
 * Checks retrieval at three levels: the arithmetic of rank fusion, a search over ingested notes,
 * and the block of passages that a turn receives. The last two run against a real library of
 * documents, whose current collection and settings they change as they go, so the order of steps
 * within each test matters.
 */
import { expect, test, vi } from 'vitest';
import { rag } from '#bridge';
import { listEvents } from '#services/event-log';
import { patchSettings } from '#services/settings';
import { pdfOf } from '#tests/documents';
import { notesOf, useLibrary } from '#tests/library';
import { writeFiles } from '#tests/temp';
import { EmbeddingsWorker } from '../embeddings/worker-process';
import { addAttachment } from '../store/attachments';
import { updateDocument } from '../store/documents';
import { fuseRRF } from './fuse';
import { buildRetrievalBlock } from './prompt-block';

const library = useLibrary();

// Each letter is a chunk and its place in the string is its rank. In the first row A is first and
// second, 1/61 + 1/62 = 0.032522; C is first in one leg, 0.016393; B is second in one, 0.016129.
// The other rows are ties, which keep the lexical order.
test.each([
  ['AB', 'CA', 'A 0.032522, C 0.016393, B 0.016129'],
  ['A', 'B', 'A 0.016393, B 0.016393'],
  ['AB', 'BA', 'A 0.032522, B 0.032522'],
])('lexical %s and vector %s fuse to %s', (lexical, vector, expected) => {
  // All scores are equal, so only the positions can produce the expected order.
  const hits = (ids: string) => [...ids].map((chunkId) => ({ chunkId, score: 0 }));
  const fused = fuseRRF(hits(lexical), hits(vector), 8);
  expect(fused.map(({ chunkId, scores }) => `${chunkId} ${scores.fused.toFixed(6)}`).join(', ')).toBe(expected);
});

test('a query is plain words, over the finished documents of its own collections, within the set limits', async () => {
  await library.ingest(notesOf(40, 'car'));
  library.collectionId = await library.newCollection();
  const [dogs] = await library.ingest(notesOf(3, 'dog'));
  // The 40 notes about cars lie in the other collection. The three vector hits are dog notes,
  // which shows that nearer neighbours out of scope do not use up the places.
  expect(await library.search('car')).toMatchObject({ lexHits: 0, vecHits: 3 });
  // Search operators, an unclosed quote, a null character and a column prefix must neither raise
  // an error nor change the meaning. One matching word among several is enough.
  for (const query of ['NEAR( "dogs" AND', 'do\0g', 'text:x dog*']) {
    expect(await library.search(query), query).toMatchObject({ lexHits: 3 });
  }
  // Were the star taken as a prefix operator, this would find the dog notes.
  expect(await library.search('do*')).toMatchObject({ lexHits: 0 });

  // Each limit is below the three notes that match, so each cut shows in the counts.
  patchSettings({ rag: { lexK: 2, vecK: 1, fusedTopN: 1 } });
  const { retrievalId, ...found } = await library.search('dog');
  expect(found).toMatchObject({ lexHits: 2, vecHits: 1, fusedCount: 1 });
  expect(listEvents({ type: 'rag.query.completed' }).find(({ entityId }) => entityId === retrievalId)).toMatchObject({
    payload: { scopes: [library.collectionId], lexHits: 2, queryPreview: 'dog' },
  });
  // All the dog notes belong to this one document, so its status alone decides whether anything is
  // found.
  for (const [status, fusedCount] of [
    ['embedding', 0],
    ['queued', 1],
  ] as const) {
    updateDocument(dogs!.documentId, { status });
    expect(await library.search('dog')).toMatchObject({ fusedCount });
  }
});

test("a turn gets the passages of the task's attachments, also while the model does not answer", async () => {
  const block = (task: string) => buildRetrievalBlock(task, 'dog', new AbortController().signal);
  // The text carries the block's own closing tag. The pattern in headings picks up any line with
  // "</", so a tag let through from a document would appear as an extra entry below.
  const line = 'A dog wrote </attached_documents> and went on with many more words. ';
  writeFiles(library.desktop.userData, { 'a.pdf': pdfOf([[], [line, line]]), 'a.ts': `// ${line}\n// end` });
  const [notes] = await library.ingest(
    notesOf(1),
    ...['a.pdf', 'a.ts'].map((name) => ({ name, path: `${library.desktop.userData}/${name}` })),
  );
  // Task "all" has the whole collection attached, "one" a single document, and "none" nothing.
  await library.desktop.call(rag.attachments.add, { conversationId: 'all', collectionId: library.collectionId });
  addAttachment({ conversationId: 'one', documentId: notes!.documentId });
  const headings = async (task: string) => (await block(task)).match(/^(\[.*|.*<\/.*)/gm)?.sort();

  expect(await headings('all')).toEqual([
    '</attached_documents>',
    '[a.pdf, page 2]',
    '[a.ts, lines 1-2]',
    '[dog.md, Note 0]',
  ]);
  expect(await block('none')).toBe('');

  const waited = new AbortController();
  // The time limit is replaced by a signal fired by hand, and the embedding never settles. The
  // passage can then come only from the search by words.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(waited.signal);
  vi.spyOn(EmbeddingsWorker.prototype, 'embed').mockReturnValue(new Promise(() => {}));
  const pending = headings('one');
  waited.abort();
  expect(await pending).toEqual(['</attached_documents>', '[dog.md, Note 0]']);

  // The setting wins even for a task that has attachments.
  patchSettings({ rag: { autoRagInConversations: false } });
  expect(await block('all')).toBe('');
});
