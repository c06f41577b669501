/*
 * Forks conversations in a test database and checks what the new one inherits, how its seed
 * becomes the first turn, and which events are logged. The seed tests move from inline text to a
 * document when the text is too long, and to cut text when storing that document fails. The last
 * test makes sure that a refused request creates no conversation.
 */
import { beforeEach, expect, test } from 'vitest';
import type { ForkRequest } from '#bridge';
import { sha256Hex } from '#services/base';
import { getDb } from '#services/db';
import { listEvents } from '#services/event-log';
import * as knowledge from '#services/knowledge';
import { patchSettings, setActiveWorkspace } from '#services/settings';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { countRows, newTask, say } from '#tests/transcripts';
import { ensureConversationCollection } from '../../knowledge/conversation-collection';
import { addAttachment } from '../../knowledge/store/attachments';
import { createConversation, getConversation } from '../store/conversations';
import { getMessages } from '../store/messages';
import { forkConversation } from './fork';
import { forkCollections } from './seed-document';

useDatabase();
beforeEach(() => forkCollections.fill(knowledge));

/**
 * Gathers the new conversation, its message contents and its events in one object. Events are
 * keyed by type, so of several with the same type only the last listed would remain.
 */
function fork(request: ForkRequest | string) {
  const { conversationId } = forkConversation(request);
  return {
    ...getConversation(conversationId)!,
    contents: getMessages(conversationId).map(({ content }) => content),
    events: Object.fromEntries(listEvents({ conversationId }).map((event) => [event.type, event])),
  };
}

/**
 * The argument is placed right after FROM, so callers can add conditions and an order, or search
 * the full-text table with a call.
 */
const rows = (table: string) => getDb().prepare(`SELECT * FROM ${table}`).all();

test("a bare id forks in the source's folder with its attachments; a request says otherwise", () => {
  const workspace = tempFolder();
  // The active workspace differs from the source's worktree, so the resulting path tells which of
  // the two a fork used.
  setActiveWorkspace(workspace);
  const inherited = { kind: 'worktree', worktreePath: '/tree', projectId: 'p' } as const;
  const sourceConversationId = createConversation('m', inherited).id;
  addAttachment({ conversationId: sourceConversationId, collectionId: 'c' });
  addAttachment({ conversationId: sourceConversationId, documentId: 'd' });

  const bare = fork(sourceConversationId);
  expect(bare).toMatchObject({ ...inherited, model: 'm', title: 'New conversation (fork)', seedBlob: null });
  expect(bare).toMatchObject({ forkedFromId: sourceConversationId, contents: [] });
  expect(bare.events['conversation.forked']?.payload).toMatchObject({ copiedAttachmentCount: 2, seedBytes: 0 });

  // Given as an object, the request no longer inherits the folder: without a workspace mode the
  // fork gets the active workspace, and with "none" it gets no path. The title is trimmed.
  const request = { sourceConversationId, includeRagAttachments: false, titleOverride: ' Side ' };
  expect(fork(request)).toMatchObject({ worktreePath: workspace, title: 'Side' });
  expect(fork({ ...request, workspaceMode: 'none' }).worktreePath).toBeNull();
  // Only the bare fork owns rows here, which shows that both object requests copied no
  // attachments.
  expect(
    rows(`conversation_rag_attachments WHERE conversation_id <> '${sourceConversationId}' ORDER BY 2`),
  ).toMatchObject([
    { conversation_id: bare.id, document_id: 'd' },
    { conversation_id: bare.id, collection_id: 'c' },
  ]);
});

test('a message becomes the seed turn, unless the request brings the text', () => {
  const source = newTask();
  // The accented letter tells bytes from characters, the outer spaces show where trimming happens,
  // and the id holds characters that need escaping inside an attribute.
  const sourceMessageId = say(source, ' é <b> ', { id: '"<&>' }).id;
  const request = { sourceConversationId: source, seedKind: 'message' } as const;

  const seeded = fork({ ...request, sourceMessageId });
  expect(seeded.contents).toEqual([
    `<seed_context source="${source}" kind="message" from_message_id="&quot;&lt;&amp;&gt;">\né <b>\n</seed_context>`,
  ]);
  // The text has 7 characters but 8 bytes, since "é" takes two in UTF-8. Size and preview describe
  // the text before trimming, while the turn above holds it trimmed; there the body keeps its
  // "<b>" and only the attribute is escaped.
  expect(seeded.seedBlob).toMatchObject({ sourceMessageId, kind: 'message', seedBytes: 8, contentPreview: ' é <b> ' });
  expect(Object.keys(seeded.events).sort()).toEqual(['conversation.forked', 'conversation.seed.attached']);

  // Text brought by the request wins, so the unknown message id does no harm here, although it is
  // refused when no text is given.
  expect(fork({ ...request, sourceMessageId: 'gone', seedContent: 'given' }).contents[0]).toContain('\ngiven\n');
  expect(fork({ ...request, seedKind: 'transcript-range', seedBlobJson: '[1]' }).contents[0]).toContain('\n[1]\n');
  // With neither an id nor a text, the fork succeeds with no seed turn and a size of zero.
  expect(fork(request)).toMatchObject({ contents: [], seedSourceKind: 'message', seedBlob: { seedBytes: 0 } });
});

test('a seed over the budget is attached as a document', () => {
  const source = newTask();
  const seedWith = (seedContent: string) => fork({ sourceConversationId: source, seedKind: 'block', seedContent });
  // Exactly 8192 characters still fit inline; the budget is inclusive.
  expect(seedWith('x'.repeat(8192)).contents[0]).toContain('x'.repeat(8192));

  const text = 'x'.repeat(10_000);
  const { id, contents, events } = seedWith(text);
  // The estimate comes to four characters per token: 10,000 / 4 = 2500.
  const notice = 'Seed attached as document (2500 estimated tokens, 10000 chars). Inline seed budget is 8192 chars.';
  expect(contents).toEqual([`<seed_context source="${source}" kind="block">\n${notice}\n</seed_context>`]);
  const collectionId = ensureConversationCollection(id).id;
  const documentId = events['conversation.seed.truncated']?.entityId;
  expect(rows('conversation_rag_attachments')).toMatchObject([{ conversation_id: id, collection_id: collectionId }]);
  expect(rows('rag_documents')).toMatchObject([
    {
      id: documentId,
      collection_id: collectionId,
      display_name: `Seed from conversation ${source}`,
      hash_sha256: sha256Hex(text),
    },
  ]);
  // Joining the chunks in order must give back the exact text, so they may neither overlap nor
  // drop anything.
  expect(getDb().prepare('SELECT text FROM rag_chunks ORDER BY chunk_index').pluck().all().join('')).toBe(text);
  expect(events['conversation.seed.truncated']).toMatchObject({
    severity: 'warning',
    entityKind: 'rag-document',
    payload: { threshold: 8192, seedBytes: 10_000, attachedDocumentId: documentId },
  });
});

test('a seed that fails half-way leaves no document and is cut, like its preview, before half an emoji', () => {
  // The trigger lets a document row be inserted but aborts its first update, so the failure comes
  // after something has been written and the cleanup can be observed.
  getDb().exec("CREATE TRIGGER refuse BEFORE UPDATE ON rag_documents BEGIN SELECT RAISE(ABORT, 'no room'); END");
  patchSettings({ safeSeedLength: 240 });
  // The emoji takes two UTF-16 units, at positions 239 and 240. A plain cut at 240 would keep only
  // its first half, so the expected text stops after the 239 letters.
  const start = 'x'.repeat(239);
  const cut = fork({ sourceConversationId: newTask(), seedKind: 'custom', seedContent: `${start}😀 and more` });
  const notice = '[Seed truncated at 240 chars because RAG attachment failed: no room]';
  expect(cut.contents[0]).toContain(`kind="custom">\n${start}\n\n${notice}\n</seed_context>`);
  expect(cut.seedBlob).toMatchObject({ contentPreview: start });
  // No document survives, so the event points to the conversation and its payload has no document
  // id.
  expect(cut.events['conversation.seed.truncated']).toMatchObject({ entityKind: 'conversation', entityId: cut.id });
  expect(cut.events['conversation.seed.truncated']?.payload).not.toHaveProperty('attachedDocumentId');
  // The full-text index is searched as well, for a word of the seed, because leftovers there would
  // not show in the other two tables.
  expect([...rows('rag_documents'), ...rows('rag_chunks'), ...rows("rag_chunks_fts('more')")]).toEqual([]);
});

test('a request that is refused creates nothing', () => {
  const sourceConversationId = newTask();
  // Each change is laid over a valid source id, so one refusal is tested at a time.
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
  // The one conversation left is the source itself.
  expect(countRows('conversations')).toBe(1);
});
