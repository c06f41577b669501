/*
 * Runs the program on a database that the test process also opens itself, and checks the life of
 * tasks: search, fork, compaction, restart and deletion. Direct access and the running program
 * take turns: the first test writes rows and closes its connection before the launch, and the
 * second reads the tables after the program has stopped. In between, everything goes through
 * bridge calls, with a scripted provider standing in for the model where a summary is needed.
 */
import { expect, onTestFinished, test } from 'vitest';
import { conversation, events, sessions, settings, terminal } from '#bridge';
import { closeDb, getDb } from '#services/db';
import { useDatabase } from '#tests/database';
import { startScriptedProvider } from '#tests/provider';
import { launchProgram } from '#tests/running';
import { countRows, newTask, say } from '#tests/transcripts';

const desktop = useDatabase();

test('tasks are stored, found, forked and compacted, kept over a restart, and deleted', async () => {
  const older = newTask('From before the search index');
  say(older, 'The otter sleeps');
  // Leaves a stored message without index rows, so that the launch has something to backfill. The
  // connection is closed before the program opens the same database.
  getDb().exec('DELETE FROM sessions_fts');
  closeDb();
  const provider = await startScriptedProvider({ strict: true });
  onTestFinished(provider.close);

  const first = await launchProgram({ userData: desktop.userData });
  await first.call(settings.set, provider.settings);
  expect(await first.printed(/sessions FTS backfilled: (\d+) rows/g)).toBe('2');
  // The message says "otter" and the query "otters", so the search has to match word stems. The
  // later "waiting" for "waits" rests on the same.
  expect(await first.call(sessions.search, 'otters')).toMatchObject([{ conversationId: older }]);

  const { id: source } = await first.call(conversation.create, 'another');
  await first.call(conversation.setModel, source, provider.model);
  await first.call(conversation.updateTitle, source, 'Weir');
  await first.call(sessions.setPinned, source, true);
  await first.call(sessions.archive, older, true);
  await first.call(conversation.setDraft, source, { text: 'Unsent 😀' });
  const note = await first.call(conversation.appendSystem, source, 'The heron waits');
  const { conversationId: fork } = await first.call(conversation.fork, {
    sourceConversationId: source,
    sourceMessageId: note.id,
    seedKind: 'message',
  });
  // Only the fork is found, although the note it was seeded with stands in the source.
  expect(await first.call(sessions.search, 'waiting')).toMatchObject([{ conversationId: fork, source: 'message' }]);

  for (const text of ['One', 'Two', 'Three']) await first.call(conversation.appendSystem, fork, text);
  provider.script('A bird waits.');
  expect(await first.call(conversation.compact, fork)).toEqual({ summary: 'A bird waits.' });
  // The note reached the fork as its seed, so it must be part of what the model is asked to sum
  // up.
  expect(provider.chats[0]?.messages[1]?.content).toContain('\nThe heron waits\n');
  await first.stop();

  const second = await launchProgram({ userData: desktop.userData });
  // The plain list leaves out the pinned source and the archived older task. Of the fork's seed
  // and three added messages, compaction has left one message.
  expect(await second.call(sessions.list)).toMatchObject([{ id: fork, title: 'Weir (fork)', messageCount: 1 }]);
  expect(await second.call(sessions.list, { tab: 'pinned', query: 'weir' })).toMatchObject([{ id: source }]);
  expect(await second.call(conversation.lineage, fork)).toEqual([await second.call(conversation.get, source)]);
  expect(await second.call(conversation.getDraft, source)).toEqual({ text: 'Unsent 😀', attachments: [] });
  expect(await second.call(conversation.getMessages, source)).toEqual([note]);
  expect((await second.call(conversation.getMessages, fork))[0]?.content).toMatch(/\n\nA bird waits\.$/);

  // One terminal for each task, so that deleting the source can be seen to end its own terminal
  // and spare the fork's.
  for (const id of [source, fork]) await second.call(terminal.spawn, { id, conversationId: id });
  await second.call(conversation.delete, source);
  expect(await second.call(terminal.snapshot, { id: source })).toMatchObject({ running: false });
  expect(await second.call(terminal.snapshot, { id: fork })).toMatchObject({ running: true });
  expect(await second.call(conversation.list)).toMatchObject([{ id: fork }, { id: older, archived: true }]);
  expect(await second.call(sessions.search, 'weir')).toMatchObject([{ conversationId: fork }]);
  await second.stop();
});

test('a long seed becomes a document of the fork, and stays attached in a fork of that', async () => {
  const program = await launchProgram({ userData: desktop.userData });
  const { id: source } = await program.call(conversation.create, 'another');
  const { conversationId: fork } = await program.call(conversation.fork, {
    sourceConversationId: source,
    seedKind: 'block',
    seedContent: `${'Reeds sway. '.repeat(832)}The otter sleeps`,
  });
  // The sentence with its space is 12 characters: 832 × 12 = 9984, and the 16 of the closing words
  // make 10000. That is over the budget of 8192, so the message holds this notice instead of the
  // text.
  const notice = 'Seed attached as document (2500 estimated tokens, 10000 chars). Inline seed budget is 8192 chars.';
  expect(await program.call(conversation.getMessages, fork)).toMatchObject([
    { role: 'user', content: `<seed_context source="${source}" kind="block">\n${notice}\n</seed_context>` },
  ]);
  const truncations = await program.call(events.list, { type: 'conversation.seed.truncated' });
  expect(truncations).toMatchObject([{ conversationId: fork, payload: { threshold: 8192 } }]);
  // No seed is given here, so what the second fork can find must come from the attachment of the
  // first.
  const { conversationId: forkOfFork } = await program.call(conversation.fork, { sourceConversationId: fork });
  await program.stop();

  expect(getDb().prepare('SELECT * FROM rag_documents').all()).toMatchObject([
    { id: truncations[0]?.entityId, status: 'ready', bytes: 10_000, chunk_count: countRows('rag_chunks') },
  ]);
  // The full-text table shares its rowid with rag_chunks, whose collection leads on to the
  // conversations it is attached to.
  const whoFindsTheOtter = `SELECT conversation_id FROM conversation_rag_attachments JOIN rag_chunks USING (collection_id)
    WHERE rag_chunks.rowid IN (SELECT rowid FROM rag_chunks_fts('otters'))`;
  // The query sets no order, so both sides are sorted. Exactly one row for each fork also means
  // that the source itself has no attachment.
  expect(getDb().prepare(whoFindsTheOtter).pluck().all().sort()).toEqual([fork, forkOfFork].sort());
});
