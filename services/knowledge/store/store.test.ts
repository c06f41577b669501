/*
 * Checks the knowledge store from collections and documents to chunks, attachments and search.
 * Some tests drop or rename a table on purpose, which drives the same calls into the lists in
 * memory. Time is set by hand wherever an order or a waiting period depends on it. Expected rows
 * are partly read by plain SQL, to see what was stored and not just what a function answers.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createConversation, deleteConversation } from '#services/conversations';
import { getDb } from '#services/db';
import { patchSettings } from '#services/settings';
import { useDatabase } from '#tests/database';
import { countRows } from '#tests/transcripts';
import { deleteAbandonedCollections, ensureConversationCollection } from '../conversation-collection';
import { retrieveWithMeta } from '../retrieval/retrieve';
import { addAttachment, copyAttachments, listAttachments, removeAttachment } from './attachments';
import { getChunk, insertChunks } from './chunks';
import { createCollection, deleteCollection, listCollections, updateCollection } from './collections';
import { findDocumentByHash, getDocument, insertDocument, listDocuments, updateDocument } from './documents';

useDatabase();

/**
 * The optional fields are left out, so each insert also shows that they may be absent.
 */
const NOTE = { sourceKind: 'paste', displayName: 'Note', hashSha256: 'ab', status: 'queued' } as const;
/**
 * The same conversation is named each time, so these documents share one collection.
 */
const newDocument = () => insertDocument({ ...NOTE, collectionId: ensureConversationCollection('task').id });

test('a conversation has one collection of its own', () => {
  const collection = ensureConversationCollection('a');
  expect(collection).toMatchObject({ name: '__auto:a', embedderId: 'bge-small-en-v1.5', chunkSize: 800 });
  expect(ensureConversationCollection('b').id).not.toBe(collection.id);
  // Asking again finds the collection and does not make a second one.
  expect(ensureConversationCollection('a')).toEqual(collection);
});

test('a patch changes only what it names, and null clears the detail', () => {
  // `updatedAt` is taken out because each update changes it; the rest is compared whole at the
  // end.
  const { id, updatedAt, ...document } = newDocument();
  updateDocument(id, { status: 'error', statusDetail: 'cancelled' });
  const changed = { status: 'error', chunkCount: 2, ingestedAt: 5 };
  // This patch does not name the detail, so 'cancelled' has to survive it.
  expect(updateDocument(id, { chunkCount: 2, ingestedAt: 5 })).toMatchObject({ ...changed, statusDetail: 'cancelled' });
  const cleared = updateDocument(id, { statusDetail: null });
  expect(getDocument(id)).toEqual(cleared);
  // `toEqual` treats an undefined field like a missing one, so a cleared detail equals one that
  // was never set.
  expect(cleared).toEqual({ ...document, ...changed, id, updatedAt: expect.any(Number) });
  expect(updateDocument('gone', { status: 'ready' })).toBeNull();
});

test('chunks are stored all or none, and found by their words', () => {
  const { id: documentId, collectionId } = newDocument();
  const first = { documentId, collectionId, chunkIndex: 0, startOffset: 0, endOffset: 5, text: 'heron' };
  // The first chunk is valid and the second names an unknown document. The count of 0 shows that
  // the first was rolled back too.
  expect(() => insertChunks([first, { ...first, documentId: 'gone' }])).toThrow('FOREIGN KEY');
  expect(countRows('rag_chunks')).toBe(0);

  // Only the heading of the second chunk speaks of otters, so the hit proves that headings are
  // searched, and that the singular finds the plural.
  const ids = insertChunks([first, { ...first, chunkIndex: 1, headingPath: 'Otters' }]);
  const search = "SELECT id FROM rag_chunks WHERE rowid IN (SELECT rowid FROM rag_chunks_fts('otter'))";
  expect(getDb().prepare(search).all()).toEqual([{ id: ids[1] }]);
});

test('attaching again renews the time; a copy adds only what the target lacks', () => {
  const now = vi.spyOn(Date, 'now').mockReturnValue(1);
  onTestFinished(() => now.mockRestore());
  for (const conversationId of ['a', 'b']) addAttachment({ conversationId, collectionId: 'c' });
  addAttachment({ conversationId: 'a', documentId: 'd' });
  now.mockReturnValue(2);
  // At time 2 this renews a's link to 'c'. The copy then adds just 'd' to b, whose own link to 'c'
  // keeps time 1.
  addAttachment({ conversationId: 'a', collectionId: 'c' });
  expect(copyAttachments('a', 'b')).toBe(1);
  // SQLite sorts NULL first, hence the document row before the collection row of each
  // conversation.
  expect(getDb().prepare('SELECT * FROM conversation_rag_attachments ORDER BY 1, 2').raw().all()).toEqual([
    ['a', null, 'd', 1],
    ['a', 'c', null, 2],
    ['b', null, 'd', 2],
    ['b', 'c', null, 1],
  ]);
});

// Both runs share all expectations, which holds the two halves of each `withFallback` call to the
// same behaviour.
test.each(['the database', 'memory'])('a library is kept in %s', async (where) => {
  // Without this table the statements fail, and the store turns to its lists.
  if (where === 'memory') getDb().exec('DROP TABLE rag_collections');
  // Only Date is faked, so the pauses in `deleteCollection` still run on real timers.
  vi.useFakeTimers({ toFake: ['Date'] });
  // An overlap that is not a number is passed over, and the 100 expected below applies. The size
  // of 1200 is taken.
  patchSettings({ rag: { chunkSize: 1200, chunkOverlap: 'much' } });
  const { id: collectionId } = createCollection({ name: ' Birds ', embedderId: 'e', description: 'd', projectId: 'p' });
  const other = createCollection({ name: 'Other', embedderId: 'e', chunkSize: 0 });
  // One millisecond makes the updated collection sort before the other.
  vi.advanceTimersByTime(1);
  // A blank name leaves 'Birds' in place, while a blank description is cleared.
  const updated = updateCollection(collectionId, { name: ' ', description: ' ' });
  expect(updated).toMatchObject({ name: 'Birds', projectId: 'p', chunkSize: 1200, chunkOverlap: 100 });
  // The next check shows that this change did not reach the stored record.
  updated.name = 'changed by a caller';
  expect(listCollections()).toEqual([
    { ...updated, name: 'Birds', description: undefined },
    { ...other, chunkSize: 0 },
  ]);

  // It has the same hash and comes first, but is not ready, so the search by hash has to pass it
  // over.
  insertDocument({ ...NOTE, collectionId, status: 'error' });
  const { id: documentId } = insertDocument({ ...NOTE, collectionId });
  updateDocument(documentId, { status: 'ready' });
  expect(findDocumentByHash(collectionId, 'ab')?.id).toBe(documentId);
  const place = { documentId, collectionId, chunkIndex: 0, startOffset: 0, endOffset: 5 };
  const [once, twice] = insertChunks(['heron flies', 'heron, heron', 'otter'].map((text) => ({ ...place, text })));
  // The same hits are expected whether the scope names the collection or just its document.
  for (const scope of [{ collectionIds: [collectionId] }, { collectionIds: [], documentIds: [documentId] }]) {
    const { results } = await retrieveWithMeta({ query: 'Heron', ...scope });
    // The chunk with two herons comes first. An array must match in length too, so the otter chunk
    // is not among the results.
    expect(results).toMatchObject([{ chunkId: twice, scores: { fused: 1 / 61 } }, { chunkId: once }]);
  }

  addAttachment({ conversationId: 'a', collectionId });
  addAttachment({ conversationId: 'a', documentId });
  // The second copy finds both attachments in place and adds none.
  expect([copyAttachments('a', 'b'), copyAttachments('a', 'b')]).toEqual([2, 0]);
  expect([1, 2].map(() => removeAttachment({ conversationId: 'b', documentId }))).toEqual([true, false]);
  expect([await deleteCollection(collectionId), await deleteCollection(collectionId)]).toEqual([true, false]);
  expect([listDocuments(collectionId), getChunk(once!)]).toEqual([[], null]);
  // Attachments are not removed along with their collection: b's link is still listed.
  expect(listAttachments('b')).toMatchObject([{ collectionId }]);
});

test('the database is tried again after 30 seconds, and gets nothing of what was kept in memory', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const stored = ensureConversationCollection('stored');
  getDb().exec('ALTER TABLE rag_collections RENAME TO hidden');
  const kept = ensureConversationCollection('kept');
  getDb().exec('ALTER TABLE hidden RENAME TO rag_collections');
  // One millisecond short of the 30 seconds the lists still answer, although the table is back
  // already.
  vi.advanceTimersByTime(29_999);
  expect(listCollections()).toEqual([kept]);
  vi.advanceTimersByTime(1);
  expect(listCollections()).toEqual([stored]);
});

test("a task's collection goes with the last task that has any of it attached", async () => {
  // The first task owns the collection, the second attaches all of it, the third a single
  // document. Each of these alone has to keep it alive.
  const tasks = [1, 2, 3].map(() => createConversation('model').id) as [string, string, string];
  const { id: collectionId } = ensureConversationCollection(tasks[0]);
  const unattached = ensureConversationCollection(createConversation('model').id);
  addAttachment({ conversationId: tasks[1], collectionId });
  addAttachment({ conversationId: tasks[2], documentId: insertDocument({ ...NOTE, collectionId }).id });
  for (const id of tasks) {
    // Two collections before each deletion: the shared one is still needed, and the one of the
    // fourth conversation stays throughout.
    expect(listCollections()).toHaveLength(2);
    deleteConversation(id);
    await deleteAbandonedCollections();
  }
  expect(listCollections()).toEqual([unattached]);
});

// Each text is only a part of the expected message, which is all that `toThrow` needs from a
// string.
test.each([
  ['conversationId is required', () => ensureConversationCollection('')],
  ['hashSha256 is required', () => insertDocument({ ...NOTE, collectionId: 'c', hashSha256: '' })],
  ['collectionId or documentId is required', () => addAttachment({ conversationId: 'a' })],
  ['exactly one of', () => addAttachment({ conversationId: 'a', collectionId: 'c', documentId: 'd' })],
  ['targetConversationId are required', () => copyAttachments('a', '')],
])('refused: %s', (message, attempt) => {
  expect(attempt).toThrow(message);
});
