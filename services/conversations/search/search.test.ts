/*
 * Checks the list of tasks and the full-text search over titles and messages. Tasks and messages
 * are written with newTask and say, then compared as titles from listSessions or as hits from
 * searchSessions. The last two tests drop or empty the table sessions_fts, to settle what works
 * without the index and how it is filled again.
 */
import { expect, test, vi } from 'vitest';
import type { SessionListOptions } from '#bridge';
import { getDb, transaction } from '#services/db';
import { useDatabase } from '#tests/database';
import { newTask, say } from '#tests/transcripts';
import { setConversationArchived, setConversationPinned, setConversationProject } from '../store/setters';
import { backfillSessionsFts } from './backfill';
import { listSessions, searchSessions } from './sessions';

useDatabase();

const titles = (options?: SessionListOptions) => listSessions(options).map(({ title }) => title);

test('tasks are listed and searched by tab and project', () => {
  let now = 0;
  // Gives every write its own time, so that the order of the lists is certain.
  vi.spyOn(Date, 'now').mockImplementation(() => ++now);
  const [old, project, pinned, both] = ['old', 'project', 'pinned', 'both'].map(newTask) as [
    string,
    string,
    string,
    string,
  ];
  setConversationProject(project, 'p');
  setConversationPinned(both, true);
  setConversationPinned(pinned, true);
  setConversationArchived(both, true);
  for (const task of [old, project, pinned, both]) say(task, 'weir');

  expect(titles()).toEqual(['project', 'old']);
  // 'pinned' leads although 'both' was created and written to later; it was the last to be pinned.
  // Being archived does not keep 'both' out of this tab.
  expect(titles({ tab: 'pinned' })).toEqual(['pinned', 'both']);
  expect(titles({ tab: 'archived' })).toEqual(['both']);
  // An unknown tab lists the same as 'archived'.
  expect(titles({ tab: 'other' as never })).toEqual(['both']);
  // A null projectId asks for tasks without a project, whereas leaving it out asks for all.
  expect([titles({ projectId: 'p' }), titles({ projectId: null })]).toEqual([['project'], ['old']]);
  // A limit of 0 still gives one task, and a negative offset counts as none.
  expect([titles({ limit: 0, offset: -1 }), titles({ offset: 1 })]).toEqual([['project'], ['old']]);
  // The query searches within the tab, so the title 'pinned' is not found in the default list.
  expect([titles({ query: 'old' }), titles({ query: 'pinned' }), titles({ query: 'x' })]).toEqual([['old'], [], []]);

  expect(searchSessions('weir')).toHaveLength(4);
  expect(searchSessions('weir', 50, { tab: 'recent', projectId: null })).toMatchObject([{ conversationId: old }]);
  expect(searchSessions('weir', 50, { tab: 'archived' })).toMatchObject([{ conversationId: both }]);
});

test('a query is words of one title or message, never operators', () => {
  const task = newTask('Heron notes');
  const { id } = say(task, 'The café runs deploy-notes OR not');

  expect(searchSessions('running CAFE')).toMatchObject([
    { source: 'message', messageId: id, snippet: 'The \u0001café\u0002 \u0001runs\u0002 deploy-notes OR not' },
  ]);
  expect(searchSessions('heron')).toMatchObject([{ source: 'conversation', messageId: null, snippet: '' }]);
  const finds = (query: string) => searchSessions(query).length > 0;
  // Quotes, signs and a NUL only separate words. 'runs NOT' matches because the message contains
  // 'not'.
  const matching = ['deploy-notes', 'deploy"notes', 'deploy\0notes', '(runs) * -cafe', 'runs NOT'];
  expect(matching.filter(finds)).toEqual(matching);
  // 'heron runs' fails as one word is in the title and the other in the message. OR offers no
  // choice, * no prefix and title: no column, and a query without words finds nothing.
  expect(['heron runs', 'runs OR otter', 'depl*', 'title:heron', '"', ' '].filter(finds)).toEqual([]);
});

test('a repeated word counts once, however it is written', () => {
  say(newTask(), 'The heron and the weir');
  expect(searchSessions('the The "the", heron THE.')).toEqual(searchSessions('the heron'));
});

test('of 600 matching tasks the 500 with the best messages are listed', () => {
  // More filler makes a weaker match: the first task gets 10 extra words, the last 609.
  const filler = (words: number) => `weir ${'and '.repeat(words)}`;
  const tasks = transaction(() => {
    const tasks = Array.from({ length: 600 }, () => newTask());
    for (const [index, task] of tasks.entries()) say(task, filler(10 + index));
    // The last task now has the best message as well as the worst. It must be ranked by the best
    // one, and so takes the 500th place from tasks[499].
    say(tasks[599]!, 'weir');
    return tasks;
  });
  const listed = listSessions({ query: 'weir', limit: 1000 }).map(({ id }) => id);
  expect(listed.sort()).toEqual([...tasks.slice(0, 499), tasks[599]].sort());
  expect(searchSessions('weir', 2)).toMatchObject([{ conversationId: tasks[599] }, { conversationId: tasks[0] }]);
});

test('without the index the list goes by titles, and a search says that it failed', () => {
  newTask('Heron notes');
  newTask('Otter');
  getDb().exec('DROP TABLE sessions_fts');
  expect(titles({ query: ' h%eron ' })).toEqual(['Heron notes']);
  expect(() => searchSessions('heron')).toThrow('Task history search failed: no such table: sessions_fts');
  // Dropping an FTS5 table also drops its docsize table, so the count fails and no rebuild is
  // tried.
  expect(backfillSessionsFts()).toEqual({ rebuilt: false, rows: 0 });
});

test('an empty index is built at start-up, or by a message that is saved before', () => {
  const task = newTask('Heron');
  newTask();
  say(task, 'weir');
  // Neither a blank message nor one of a tool is indexed, which leaves two rows: the title 'Heron'
  // and the first 'weir'.
  say(task, ' \n');
  say(task, 'weir', { role: 'tool' });
  const index = () => getDb().prepare('SELECT * FROM sessions_fts').all();
  const complete = index();
  expect(backfillSessionsFts()).toEqual({ rebuilt: false, rows: 2 });

  getDb().exec('DELETE FROM sessions_fts');
  expect(backfillSessionsFts()).toEqual({ rebuilt: true, rows: 2 });
  expect(index()).toEqual(complete);

  getDb().exec('DELETE FROM sessions_fts');
  // Saving into an empty index must restore the older rows too. With only 'early' in it, a later
  // backfill would count one row and build nothing.
  say(task, 'early');
  expect(index()).toEqual([...complete, expect.objectContaining({ body: 'early' })]);
});
