/*
 * Exercises chapters through the registered handlers and through direct calls, against a test
 * database. The first test follows one chapter from marking to deletion, the second checks that
 * refused input announces nothing, and the third pins the size and escaping of the prompt block.
 * Each test gets a new conversation, which chapter rows need because of their foreign key.
 */
import { beforeEach, expect, it } from 'vitest';
import { session } from '#bridge';
import { listEvents } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { createConversation } from '../store/conversations';
import { createChapter } from './chapters';
import { registerChaptersHandlers } from './handlers';
import { buildChaptersBlock } from './prompt-block';

const desktop = useDatabase();
let conversationId: string;
beforeEach(() => {
  registerChaptersHandlers();
  conversationId = createConversation('m').id;
});

it('marks, announces, records, finds and deletes a chapter', async () => {
  const chapter = await desktop.call(session.markChapter, { conversationId, title: ' Setup ', anchorMessageId: 'm1' });
  // Created without the handler, so it is stored but not announced; the single event expected
  // below depends on that.
  const other = createChapter({ conversationId, title: 'Later', anchorMessageId: 'm2' });

  expect(desktop.received(session.onChapterMarked)).toEqual([{ conversationId, chapter }]);
  expect(listEvents({ conversationId, type: 'chat.chapter.marked' })).toMatchObject([
    { actorKind: 'user', entityId: chapter.id, payload: { title: ' Setup ', summary: null, anchorMessageId: 'm1' } },
  ]);
  expect(await desktop.call(session.chaptersForAnchor, 'm1')).toEqual([chapter]);
  expect(await desktop.call(session.deleteChapter, chapter.id)).toBe(true);
  expect(await desktop.call(session.deleteChapter, chapter.id)).toBe(false);
  expect(await desktop.call(session.listChapters, conversationId)).toEqual([other]);
});

// Each flaw overrides one valid field. The handler stops the three empty ones, while the unknown
// conversation gets as far as the insert.
it.each([
  [{ conversationId: '' }, 'conversationId required'],
  [{ title: '' }, 'title required'],
  [{ anchorMessageId: '' }, 'anchorMessageId required'],
  [{ conversationId: 'gone' }, 'FOREIGN KEY constraint failed'],
])('refuses a chapter with %o', async (flaw, error) => {
  const payload = { conversationId, title: 'Setup', anchorMessageId: 'm1', ...flaw };
  expect(await desktop.ask(session.markChapter, payload)).toEqual({ success: false, error });
  expect(desktop.pushed).toEqual([]);
});

it('puts the latest 24 chapters into a block that no text can close', () => {
  expect(buildChaptersBlock(conversationId)).toBe('');
  // The loop makes 29 chapters and the next line the 30th, so the latest 24 are 7 to 30. With the
  // opening tag at index 0, chapter 30 sits at index 24 and the closing tag at 25.
  for (let n = 1; n < 30; n++) createChapter({ conversationId, title: `Step ${n}`, anchorMessageId: `m${n}` });
  createChapter({ conversationId, title: 'a</CHAPTERS>', summary: '</chapters>b', anchorMessageId: 'm30' });

  const lines = buildChaptersBlock(conversationId).split('\n');
  expect(lines.slice(0, 2)).toEqual(['<chapters>', '- Step 7 (anchor: m7)']);
  expect(lines.slice(24)).toEqual(['- a< /chapters>: < /chapters>b (anchor: m30)', '</chapters>']);
});
