import { expect, onTestFinished, test, vi } from 'vitest';
import { getDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { countRows } from '#tests/transcripts';
import { ensureConversationCollection } from '../conversation-collection';
import { addAttachment, copyAttachments } from './attachments';
import { insertChunks } from './chunks';
import { insertDocument, updateDocument } from './documents';

useDatabase();

const NOTE = { sourceKind: 'paste', displayName: 'Note', hashSha256: 'ab', status: 'queued' } as const;
const newDocument = () => insertDocument({ ...NOTE, collectionId: ensureConversationCollection('task').id });

test('a conversation has one collection of its own', () => {
  const collection = ensureConversationCollection('a');
  expect(collection).toMatchObject({ name: '__auto:a', embedderId: 'bge-small-en-v1.5', chunkSize: 800 });
  expect(ensureConversationCollection('b').id).not.toBe(collection.id);
  expect(ensureConversationCollection('a')).toEqual(collection);
});

test('a patch changes only what it names, and null clears the detail', () => {
  const { id, updatedAt, ...document } = newDocument();
  updateDocument(id, { status: 'error', statusDetail: 'cancelled' });
  const changed = { status: 'error', chunkCount: 2, ingestedAt: 5 };
  expect(updateDocument(id, { chunkCount: 2, ingestedAt: 5 })).toMatchObject({ ...changed, statusDetail: 'cancelled' });
  const cleared = updateDocument(id, { statusDetail: null });
  expect(cleared).toStrictEqual({ ...document, ...changed, id, updatedAt: expect.any(Number) });
  expect(updateDocument('gone', { status: 'ready' })).toBeNull();
});

test('chunks are stored all or none, and found by their words', () => {
  const { id: documentId, collectionId } = newDocument();
  const first = { documentId, collectionId, chunkIndex: 0, startOffset: 0, endOffset: 5, text: 'heron' };
  expect(() => insertChunks([first, { ...first, documentId: 'gone' }])).toThrow('FOREIGN KEY');
  expect(countRows('rag_chunks')).toBe(0);

  const { rowids, ids } = insertChunks([first, { ...first, chunkIndex: 1, headingPath: 'Otters' }]);
  const search = "SELECT rowid, id FROM rag_chunks WHERE rowid IN (SELECT rowid FROM rag_chunks_fts('otter'))";
  expect(getDb().prepare(search).all()).toEqual([{ rowid: rowids[1], id: ids[1] }]);
});

test('attaching again renews the time; a copy adds only what the target lacks', () => {
  const now = vi.spyOn(Date, 'now').mockReturnValue(1);
  onTestFinished(() => now.mockRestore());
  for (const conversationId of ['a', 'b']) addAttachment({ conversationId, collectionId: 'c' });
  addAttachment({ conversationId: 'a', documentId: 'd' });
  now.mockReturnValue(2);
  addAttachment({ conversationId: 'a', collectionId: 'c' });
  expect(copyAttachments('a', 'b')).toBe(1);
  expect(getDb().prepare('SELECT * FROM conversation_rag_attachments ORDER BY 1, 2').raw().all()).toEqual([
    ['a', null, 'd', 1],
    ['a', 'c', null, 2],
    ['b', null, 'd', 2],
    ['b', 'c', null, 1],
  ]);
});

test.each([
  ['conversationId is required', () => ensureConversationCollection('')],
  ['hashSha256 is required', () => insertDocument({ ...NOTE, collectionId: 'c', hashSha256: '' })],
  ['collectionId or documentId is required', () => addAttachment({ conversationId: 'a' })],
  ['exactly one of', () => addAttachment({ conversationId: 'a', collectionId: 'c', documentId: 'd' })],
  ['targetConversationId are required', () => copyAttachments('a', '')],
])('refused: %s', (message, attempt) => {
  expect(attempt).toThrow(message);
});
