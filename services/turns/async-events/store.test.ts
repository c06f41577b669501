/*
 * Follows a notice from enqueueing to the one prompt that takes it, both with a working database
 * and with one that cannot be opened. Garbage written over the database file brings about the
 * loss, and the desktop's record shows what the user was told.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { chat } from '#bridge';
import { createConversation } from '#services/conversations';
import { closeDb, dbPath, getDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { buildTaskNotificationsBlock } from './prompt-block';
import { drainAsyncEventsForPrompt, enqueueAsyncEvent } from './store';

const desktop = useDatabase();

test.each(['in the database', 'in memory'])('each notice reaches one prompt, the oldest 20 first: %s', (place) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The overwritten file cannot be opened as a database, so the notices stay in memory. No
  // conversation can be created in that state, hence the made-up id.
  if (place === 'in memory') writeFileSync(dbPath(), 'This file is not a database.'.repeat(100));
  const conversationId = place === 'in memory' ? 'task' : createConversation('model').id;
  // Enqueued newest first, so that the order of arrival is the reverse of the order of age and a
  // missing sort would show.
  for (let createdAt = 24; createdAt >= 0; createdAt--) enqueueAsyncEvent({ conversationId, kind: 'note', createdAt });
  const drain = () => drainAsyncEventsForPrompt(conversationId).map(({ createdAt }) => createdAt);

  expect(drainAsyncEventsForPrompt('another task')).toEqual([]);
  // 25 notices at 20 a prompt make 20, then 5, then none.
  expect([drain(), drain(), drain()]).toEqual([[...Array(20).keys()], [20, 21, 22, 23, 24], []]);
});

test('the prompt and the user get one short line for each notice', () => {
  const conversationId = createConversation('model').id;
  const block = () => buildTaskNotificationsBlock(drainAsyncEventsForPrompt(conversationId));
  // Blank texts count as absent: the title falls back to the label, the body to resultText. White
  // space shrinks to give "a b", and these 3 characters, 276 more and the ellipsis make the limit
  // of 280.
  const long = { title: ' ', label: ' Review ', message: ' ', resultText: `a\n\n b${'c'.repeat(300)}` };
  enqueueAsyncEvent({ conversationId, kind: 'agent:run:notify', payload: long });
  enqueueAsyncEvent({ conversationId, kind: 'tasks:spawn-completed', payload: { taskId: 1 } });
  enqueueAsyncEvent({ conversationId, kind: 'other', payload: { error: 'failed' } });

  expect(block().split('\n')).toEqual([
    '<task-notifications>',
    'Background activity completed since the last turn. Treat these as new context and decide whether to act on them.',
    `- [agent:run:notify] Review: a b${'c'.repeat(276)}…`,
    '- [tasks:spawn-completed] Spawned task ready: {"taskId":1}',
    '- [other] other: failed',
    '</task-notifications>',
  ]);
  expect(block()).toBe('');
  // The insert fails before the user is told, so the last notice on the desktop is still that of
  // the third event.
  expect(() => enqueueAsyncEvent({ conversationId: 'gone', kind: 'other' })).toThrow('FOREIGN KEY');
  expect(desktop.received(chat.onAsyncEvent).at(-1)).toMatchObject({ conversationId, message: 'failed' });
});

test('once the database opens again, the stored notices and those kept in memory are both delivered', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const conversationId = createConversation('model').id;
  enqueueAsyncEvent({ conversationId, kind: 'before', createdAt: 1 });
  closeDb();
  // The intact file is copied after closing and put back later, so that "before" outlives the
  // loss.
  const file = readFileSync(dbPath());
  writeFileSync(dbPath(), 'This file is not a database.'.repeat(100));
  enqueueAsyncEvent({ conversationId, kind: 'meanwhile', createdAt: 2 });
  writeFileSync(dbPath(), file);
  getDb();
  enqueueAsyncEvent({ conversationId, kind: 'after', createdAt: 3 });

  // The notice from the meantime is not written to the table afterwards. It joins the stored ones
  // on reading, placed by its time.
  expect(getDb().prepare('SELECT kind FROM async_events ORDER BY rowid').pluck().all()).toEqual(['before', 'after']);
  expect(drainAsyncEventsForPrompt(conversationId).map(({ kind }) => kind)).toEqual(['before', 'meanwhile', 'after']);
  expect(drainAsyncEventsForPrompt(conversationId)).toEqual([]);
});

test("the prompt gets all of a strategy's result or error, the user one line", () => {
  const conversationId = createConversation('model').id;
  const [kind, text] = ['agent:strategy-completed', `one\n${'two '.repeat(100)}three`];
  enqueueAsyncEvent({ conversationId, kind, payload: { message: 'Finished.', resultText: text } });
  enqueueAsyncEvent({ conversationId, kind, payload: { error: text } });

  const block = buildTaskNotificationsBlock(drainAsyncEventsForPrompt(conversationId));
  expect(block).toContain(`- [${kind}] ${kind}: ${text}\n`.repeat(2));
  // The first line shows "Finished." with its 9 characters, although the prompt got resultText
  // instead. The second text has 4 + 400 + 5 = 409 characters and is cut to 280.
  expect(desktop.received(chat.onAsyncEvent).map(({ message }) => message.length)).toEqual([9, 280]);
});
