/*
 * Takes a task through its whole life in a real database: created, closed, forked, retitled,
 * filled with rows in the dependent tables and deleted. Most tests act through the store's
 * functions and then compare what a fresh read returns. The deletion tests instead count the rows
 * of the whole schema before and after, so `busyTask` and `rowsByTable` belong together: one fills
 * the tables that a delete has to empty, the other shows what is left. The clock is mocked where
 * times are compared.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { closeDb, getDb } from '#services/db';
import { recordEvent } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { countRows, newTask, say } from '#tests/transcripts';
import { getArtifact, getArtifactRevision } from '../artifacts/read';
import { createArtifact } from '../artifacts/store';
import { writeComposerDraft } from '../drafts/drafts';
import { createGoal } from '../plans/goals';
import { applyUpdatePlan } from '../plans/steps';
import { createProject, getProject } from '../projects/projects';
import { searchSessions } from '../search/sessions';
import { createConversation, getConversation, listConversationLineage } from './conversations';
import { deleteConversation, deletionCleanUps } from './delete-conversation';
import {
  isPlanModeActive,
  setConversationArchived,
  setConversationClosed,
  setPlanModeActive,
  updateConversationTitle,
} from './setters';
import { clearToolUnlocks, loadToolUnlocks, saveToolUnlocks } from './tool-unlocks';

useDatabase();

test('a task reads back as created, and a message marks it and its project as active', () => {
  const clock = vi.spyOn(Date, 'now').mockReturnValue(1000);
  const projectId = createProject({ name: 'Weir' }).id;
  // The seed is text that is not JSON. It has to be stored as it is and come back as the same
  // string, because the reader falls back to the raw column when parsing yields nothing.
  const created = createConversation('m', { kind: 'worktree', worktreePath: '/w', projectId, seedBlob: 'no JSON' });
  const { id } = created;
  // The returned object still has a null title, while each later read replaces an empty title with
  // the placeholder. That is why the next comparison overrides `title`.
  expect(created).toMatchObject({ title: null, messageCount: 0, archived: false, seedSourceKind: 'none' });

  clock.mockReturnValue(2000);
  say(id, 'Hello');
  // Spreading `created` makes this a check of every column: a field that is not inserted, or is
  // selected under a wrong alias, breaks the equality. Only the title, the count and the time may
  // differ.
  expect(getConversation(id)).toEqual({ ...created, title: 'New conversation', messageCount: 1, updatedAt: 2000 });
  expect(getProject(projectId)?.lastActivityAt).toBe(2000);

  setConversationClosed(id, true);
  expect(getConversation(id)).toMatchObject({ closedAt: 2000, archived: true });
  setConversationClosed(id, false);
  expect(getConversation(id)).toMatchObject({ closedAt: null, archived: false });
  // Closing also archives. Taking a closed task out of the archive must therefore clear `closedAt`
  // too, or it would be listed as open and closed at once.
  setConversationClosed(id, true);
  setConversationArchived(id, false);
  expect(getConversation(id)).toMatchObject({ closedAt: null, archived: false });
  expect([isPlanModeActive(id), setPlanModeActive(id, true), isPlanModeActive(id)]).toEqual([false, true, true]);
  // For an unknown id the setter answers false instead of throwing.
  expect(setPlanModeActive('gone', true)).toBe(false);
});

test('a lineage ends at a missing parent, and a cycle at the limit', () => {
  const root = createConversation('m', { forkedFromId: 'gone' }).id;
  const child = createConversation('m', { forkedFromId: root }).id;
  const grandchild = createConversation('m', { forkedFromId: child }).id;
  // The walk from the grandchild meets the child, then the root, whose parent `gone` has no row.
  // The missing parent ends the list and leaves no null in it.
  expect(listConversationLineage(grandchild).map(({ id }) => id)).toEqual([child, root]);
  // Now root and child are each other's parent, so the walk goes child, root, child and so on.
  // Only the limit of 10 ancestors stops it, which is why the same tasks repeat in the result.
  getDb().prepare('UPDATE conversations SET forked_from_id = ? WHERE id = ?').run(child, root);
  expect(listConversationLineage(grandchild)).toHaveLength(10);
});

test('the index follows a title; the same title, or one for a deleted task, writes nothing', () => {
  const task = newTask('heron');
  const found = () => ['heron', 'otter', 'ghost'].filter((word) => searchSessions(word).length > 0);
  // An empty or null title is ignored, so the old title stays in the index.
  updateConversationTitle(task, '');
  updateConversationTitle(task, null as never);
  expect(found()).toEqual(['heron']);
  updateConversationTitle(task, 'otter');
  expect(found()).toEqual(['otter']);

  // `total_changes()` counts each row that this connection has inserted, updated or deleted, even
  // if the new value equals the old one. An unchanged number thus proves that no write took place,
  // neither to the task nor to the index.
  const changes = () => getDb().prepare('SELECT total_changes()').pluck().get();
  const before = changes();
  updateConversationTitle(task, 'otter');
  updateConversationTitle('gone', 'ghost');
  expect(changes()).toBe(before);
});

/**
 * Creates a task with rows in the tables that a delete has to clear, and a chart that has to
 * outlive it. The row ids are built from the task's id, so that it can be called twice in one
 * database. A table added to the list of dependent rows needs a row here, or its delete goes
 * untested.
 */
function busyTask(): { task: string; chart: string } {
  const task = newTask('Busy');
  const message = say(task, 'Hello').id;
  // Two loops, because backlog and runs are found through a subquery on `loops`: a delete that
  // handled just one loop would leave rows behind.
  const loops = [`${task}-1`, `${task}-2`].map(
    (loop) => `
      INSERT INTO loops (id, conversation_id, mode, status, created_at, updated_at)
        VALUES ('${loop}', '${task}', 'interval', 'running', 1, 1);
      INSERT INTO loop_backlog (id, loop_id, position, task, status, created_at)
        VALUES ('${loop}', '${loop}', 0, 't', 'pending', 1);
      INSERT INTO loop_runs (id, loop_id, iteration, started_at, status, created_at)
        VALUES ('${loop}', '${loop}', 1, 1, 'done', 1);`,
  );
  getDb().exec(`
    ${loops.join('')}
    INSERT INTO loop_wakeups (id, conversation_id, fire_at, prompt, status, created_at)
      VALUES ('${task}', '${task}', 1, 'p', 'pending', 1);
    INSERT INTO tool_calls (id, tool_id, name, conversation_id, args_json, status, started_at)
      VALUES ('${task}', 't', 't', '${task}', '{}', 'done', 1);
    INSERT INTO rag_retrievals
      (id, message_id, conversation_id, query_text, query_kind, scopes_json, results_json, created_at)
      VALUES ('${task}', '${message}', '${task}', 'q', 'k', '[]', '[]', 1);
    INSERT INTO conversation_rag_attachments (conversation_id, collection_id, attached_at) VALUES ('${task}', 'c', 1);
    INSERT INTO chapters (id, conversation_id, title, anchor_message_id, created_at)
      VALUES ('${task}', '${task}', 't', '${message}', 1);
    INSERT INTO user_message_content (message_id, content_json) VALUES ('${message}', '[]');
  `);
  saveToolUnlocks(task, ['web_search']);
  writeComposerDraft(task, { text: 'unsent' });
  applyUpdatePlan(task, { steps: [{ text: 'Step' }] });
  createGoal(task, { title: 'Goal' });
  recordEvent({ type: 'chat.error', actorKind: 'system', conversationId: task });
  const chart = createArtifact({
    conversationId: task,
    sourceMessageId: message,
    artifactType: 'chart',
    title: 'Sales',
    content: '{}',
    actorKind: 'assistant',
  }).id;
  return { task, chart };
}

function rowsByTable(): Record<string, number> {
  // The names come from the schema, so a new table is counted without a change here. Shadow
  // tables, in which a full-text index keeps its own data, have a type of their own and are left
  // out.
  const tables = getDb()
    .prepare<[], string>("SELECT name FROM pragma_table_list WHERE schema = 'main' AND type IN ('table', 'virtual')")
    .pluck()
    .all();
  return Object.fromEntries(tables.map((table) => [table, countRows(table)]));
}

test('a deleted task leaves only its artifacts and events, and takes nothing of another', () => {
  busyTask();
  // This draft belongs to no task and is part of `before`, so a delete that also matched a null
  // task would show up as a missing row.
  writeComposerDraft(null, { text: 'for a new task' });
  const before = rowsByTable();
  const { task, chart } = busyTask();
  // Read after the second task was made, so these three counts include its rows. They replace
  // those of `before` in the expectation below, since artifacts, revisions and events stay.
  const { events, artifacts, artifact_revisions } = rowsByTable();
  // The link to the message is taken out because the delete clears it. The rest of the revision
  // must stay as it was.
  const { sourceMessageId, ...revision } = getArtifactRevision(chart, 1)!;
  // Using `getConversation` as the clean-up records what it sees at that moment: null means that
  // the row was already gone when the clean-ups ran.
  const cleanUp = vi.fn(getConversation);
  onTestFinished(deletionCleanUps.fill([cleanUp]));
  const prepare = vi.spyOn(getDb(), 'prepare');

  deleteConversation(task);

  // The spy was set after the setup, so it sees only the delete. One statement has to clear the
  // title and all messages from the index.
  expect(prepare.mock.calls.filter(([sql]) => sql.includes('sessions_fts'))).toHaveLength(1);
  expect(cleanUp).toHaveBeenCalledExactlyOnceWith(task);
  expect(cleanUp).toHaveReturnedWith(null);
  expect(rowsByTable()).toEqual({ ...before, events, artifacts, artifact_revisions });
  expect([getArtifact(chart)?.conversationId, getArtifact(chart)?.sourceMessageId].filter(Boolean)).toEqual([]);
  expect(getArtifactRevision(chart, 1)).toEqual(revision);
});

test('a missing table does not stop a delete, but a task that cannot go keeps everything', () => {
  const { task } = busyTask();
  // Without `loop_runs` one dependent delete fails, which is skipped with a warning while the
  // transaction is still open. The trigger then makes the delete of the task itself fail, and that
  // error must roll back the dependent rows already removed.
  getDb().exec(`
    DROP TABLE loop_runs;
    CREATE TRIGGER keep BEFORE DELETE ON conversations BEGIN SELECT RAISE(ABORT, 'kept'); END`);
  const before = rowsByTable();
  expect(() => deleteConversation(task)).toThrow('kept');
  expect(rowsByTable()).toEqual(before);

  getDb().exec('DROP TRIGGER keep');
  deleteConversation(task);
  expect(rowsByTable()).toMatchObject({ conversations: 0, loops: 0, tool_calls: 0 });
});

test('tool unlocks are stored once each, and not at all without their table', () => {
  saveToolUnlocks('one', ['a', 'b']);
  saveToolUnlocks('one', ['b', 'c']);
  saveToolUnlocks('two', ['a']);
  clearToolUnlocks('two');
  // Closing the database first makes the loads read what was stored. `b` was saved twice and comes
  // back once.
  closeDb();
  expect([loadToolUnlocks('one'), loadToolUnlocks('two')]).toEqual([['a', 'b', 'c'], []]);

  // With the table gone, saving and clearing must not throw, and loading answers an empty list.
  getDb().exec('DROP TABLE conversation_tool_unlocks');
  saveToolUnlocks('one', ['d']);
  clearToolUnlocks('one');
  expect(loadToolUnlocks('one')).toEqual([]);
});
