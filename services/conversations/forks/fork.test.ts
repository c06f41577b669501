import { expect, onTestFinished, test, vi } from 'vitest';
import type { ForkRequest } from '#bridge';
import { sha256Hex } from '#services/base';
import { patchSettings, setActiveWorkspace } from '#services/db';
import { listEvents } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { countRows, newTask, say } from '#tests/transcripts';
import { createConversation, getConversation } from '../store/conversations';
import { getMessages } from '../store/messages';
import { forkConversation } from './fork';
import { forkCollections } from './seed-document';

useDatabase();

function fork(request: ForkRequest | string) {
  const { conversationId } = forkConversation(request);
  return {
    ...getConversation(conversationId)!,
    contents: getMessages(conversationId).map(({ content }) => content),
    events: Object.fromEntries(listEvents({ conversationId }).map((event) => [event.type, event])),
  };
}

function provideCollections() {
  const collections = {
    copyAttachments: vi.fn(() => 2),
    ensureConversationCollection: () => ({ id: 'auto', chunkSize: 800, chunkOverlap: 100 }),
    addAttachment: vi.fn(),
    insertDocument: vi.fn(() => ({ id: 'document' })),
    chunk: ({ text }: { text: string }) => [{ index: 0, startOffset: 0, endOffset: text.length, text }],
    insertChunks: vi.fn(),
    updateDocument: vi.fn(),
  };
  onTestFinished(forkCollections.fill(collections));
  return collections;
}

test("a bare id forks in the source's folder with its attachments; a request says otherwise", () => {
  const { copyAttachments } = provideCollections();
  const workspace = tempFolder();
  setActiveWorkspace(workspace);
  const inherited = { kind: 'worktree', worktreePath: '/tree', projectId: 'p' } as const;
  const sourceConversationId = createConversation('m', inherited).id;

  const bare = fork(sourceConversationId);
  expect(bare).toMatchObject({ ...inherited, model: 'm', title: 'New conversation (fork)', seedBlob: null });
  expect(bare).toMatchObject({ forkedFromId: sourceConversationId, contents: [] });
  expect(bare.events['conversation.forked']?.payload).toMatchObject({ copiedAttachmentCount: 2, seedBytes: 0 });

  const request = { sourceConversationId, includeRagAttachments: false, titleOverride: ' Side ' };
  expect(fork(request)).toMatchObject({ worktreePath: workspace, title: 'Side' });
  expect(fork({ ...request, workspaceMode: 'none' }).worktreePath).toBeNull();
  expect(copyAttachments).toHaveBeenCalledExactlyOnceWith(sourceConversationId, bare.id);
});

test('a message becomes the seed turn, unless the request brings the text', () => {
  const source = newTask();
  const sourceMessageId = say(source, ' é <b> ', { id: '"<&>' }).id;
  const request = { sourceConversationId: source, seedKind: 'message' } as const;

  const seeded = fork({ ...request, sourceMessageId });
  expect(seeded.contents).toEqual([
    `<seed_context source="${source}" kind="message" from_message_id="&quot;&lt;&amp;&gt;">\né <b>\n</seed_context>`,
  ]);
  expect(seeded.seedBlob).toMatchObject({ sourceMessageId, kind: 'message', seedBytes: 8, contentPreview: ' é <b> ' });
  expect(Object.keys(seeded.events).sort()).toEqual(['conversation.forked', 'conversation.seed.attached']);

  expect(fork({ ...request, sourceMessageId: 'gone', seedContent: 'given' }).contents[0]).toContain('\ngiven\n');
  expect(fork({ ...request, seedKind: 'transcript-range', seedBlobJson: '[1]' }).contents[0]).toContain('\n[1]\n');
  expect(fork(request)).toMatchObject({ contents: [], seedSourceKind: 'message', seedBlob: { seedBytes: 0 } });
});

test('a seed over the budget is attached as a document', () => {
  const collections = provideCollections();
  const source = newTask();
  const seedWith = (seedContent: string) => fork({ sourceConversationId: source, seedKind: 'block', seedContent });
  expect(seedWith('x'.repeat(8192)).contents[0]).toContain('x'.repeat(8192));

  const text = 'x'.repeat(10_000);
  const { id, contents, events } = seedWith(text);
  const notice = 'Seed attached as document (2500 estimated tokens, 10000 chars). Inline seed budget is 8192 chars.';
  expect(contents).toEqual([`<seed_context source="${source}" kind="block">\n${notice}\n</seed_context>`]);
  expect(collections.addAttachment).toHaveBeenCalledWith({ conversationId: id, collectionId: 'auto' });
  expect(collections.insertDocument.mock.calls).toMatchObject([
    [{ displayName: `Seed from conversation ${source}`, bytes: 10_000, hashSha256: sha256Hex(text) }],
  ]);
  expect(collections.insertChunks.mock.calls).toMatchObject([[[{ documentId: 'document', chunkIndex: 0, text }]]]);
  expect(collections.updateDocument.mock.calls).toMatchObject([['document', { status: 'ready', chunkCount: 1 }]]);
  expect(events['conversation.seed.truncated']).toMatchObject({
    severity: 'warning',
    entityKind: 'rag-document',
    entityId: 'document',
    payload: { threshold: 8192, seedBytes: 10_000, attachedDocumentId: 'document' },
  });
});

test('a seed that cannot be attached is cut, and neither it nor its preview ends in half an emoji', () => {
  patchSettings({ safeSeedLength: 240 });
  const start = 'x'.repeat(239);
  const cut = fork({ sourceConversationId: newTask(), seedKind: 'custom', seedContent: `${start}😀 and more` });
  const notice = '[Seed truncated at 240 chars because RAG attachment failed: document collections are not available]';
  expect(cut.contents[0]).toContain(`kind="custom">\n${start}\n\n${notice}\n</seed_context>`);
  expect(cut.seedBlob).toMatchObject({ contentPreview: start });
  expect(cut.events['conversation.seed.truncated']).toMatchObject({ entityKind: 'conversation', entityId: cut.id });
  expect(cut.events['conversation.seed.truncated']?.payload).not.toHaveProperty('attachedDocumentId');
});

test('a request that is refused creates nothing', () => {
  const sourceConversationId = newTask();
  const refusals: [change: object, message: string][] = [
    [{ sourceConversationId: '' }, 'sourceConversationId is required'],
    [{ sourceConversationId: 'gone' }, 'source not found'],
    [{ seedKind: 'all' }, 'invalid seedKind: all'],
    [{ workspaceMode: 'new' }, 'invalid workspaceMode: new'],
    [{ seedKind: 'block', seedContent: ' ' }, 'seedContent is required for seedKind=block'],
    [{ seedKind: 'transcript-range' }, 'seedBlobJson or seedContent is required for seedKind=transcript-range'],
    [{ seedKind: 'message', sourceMessageId: 'gone' }, 'source message not found'],
  ];
  for (const [change, message] of refusals) expect(() => fork({ sourceConversationId, ...change })).toThrow(message);
  expect(countRows('conversations')).toBe(1);
});
