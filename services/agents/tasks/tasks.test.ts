/*
 * Tests tasks from the outside, through the agent tools and the bridge handlers, with a real
 * database and real git repositories. Only the token rules and the tree deletion call the
 * lifecycle directly. Failures in the middle of a write are forced with SQLite triggers that
 * abort, after which the tests count what is left. Handlers are registered anew before each test.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type Fields, tasks } from '#bridge';
import * as conversations from '#services/conversations';
import { getDb } from '#services/db';
import { listPolicies, upsertPolicy } from '#services/tools';
import { useDatabase } from '#tests/database';
import { createRepository } from '#tests/git';
import { tempFolder } from '#tests/temp';
import { createTurn, settleTurn } from '../../turns/ledger/turns';
import { enterWork } from '../live-work';
import { insertRun, listRuns } from '../runs/store';
import { registerTasksHandlers } from './handlers';
import { taskLifecycle } from './lifecycle';
import { taskTools } from './tools';

const { createConversation, getConversation, getMessages, listConversations } = conversations;
const desktop = useDatabase();
beforeEach(registerTasksHandlers);

/**
 * Shared by the cases of an unusable token, which all give this one message.
 */
const STALE = 'delete_task requires a fresh matching preview token';

async function callTool(name: string, args: Fields, context = {}) {
  // Calls the handler directly, so neither the schema nor the approval setting plays a part. The
  // tools answer JSON text, hence the parse.
  const answer = await taskTools.find(({ descriptor }) => descriptor.name === name)!.handler(args, context);
  return JSON.parse(String(answer));
}

/** A task in that folder with a denied and an allowed tool, and a turn that ended at the time 20. */
function createSource(worktreePath: string) {
  const { id: conversationId } = createConversation('m', { worktreePath });
  // The subject is named after its decision. With one of each, a test can see that the denial is
  // inherited and the permission is not.
  for (const decision of ['deny', 'allow'] as const) {
    upsertPolicy({ scope: 'conversation', conversationId, subjectKind: 'tool', subject: decision, decision });
  }
  const turnId = randomUUID();
  createTurn({ id: turnId, conversationId, kind: 'regular', correlationId: 'c', startedAt: 10 });
  // The end time of 20 is where a fork cuts the transcript.
  settleTurn(turnId, 'completed', 20);
  return { sourceTaskId: conversationId, turnId };
}

function addRun(id: string, parents: object) {
  // `parents` is spread last and links the run to a conversation or to another run.
  insertRun({ id, agentType: 'a', label: id, startedAt: 1, ...parents });
}

/**
 * The flatMap filters and maps in one step: policies of other conversations add an empty array and
 * vanish.
 */
const decisionsOf = (id: string) => listPolicies().flatMap((one) => (one.conversationId === id ? one.decision : []));

test('a spawn stays within its workspace, fails for a named folder that is no repository, and inherits denies', async () => {
  const workspacePath = tempFolder();
  const context = { conversationId: createSource(workspacePath).sourceTaskId, workspacePath };
  // The title of 100 characters is over the limit of 80 on purpose.
  const spawn = (cwd?: string) => callTool('spawn_task', { title: 'T'.repeat(100), prompt: 'Go', cwd }, context);

  // A real repository, so it is refused for its place and not for lack of git.
  await expect(spawn(createRepository({ a: 'a' }).root)).rejects.toThrow('outside the active workspace');
  // Inside the workspace, but a plain folder: since it was named, the spawn fails instead of going
  // on without a worktree.
  await expect(spawn('.')).rejects.toThrow('worktree create failed (code 128)');
  // Only the source is left, so neither failure stored a child.
  expect(listConversations()).toHaveLength(1);

  // The same plain folder without a named `cwd` is fine: the child just gets no worktree.
  const child = await spawn();
  expect(child).toMatchObject({ title: 'T'.repeat(80), tldr: null, worktreePath: null });
  expect(decisionsOf(child.conversationId)).toEqual(['deny']);
});

test('a fork keeps images and the summaries within its range, and nothing of the next turn', async () => {
  const source = createSource(tempFolder());
  // The id doubles as the content, so the copies, which get new ids, can be recognised by their
  // text.
  const add = getDb().prepare(
    'INSERT INTO messages (id, content, conversation_id, role, created_at, compressed_into) VALUES (@id, @id, ?, ?, ?, ?)',
  );
  // The turn ends at 20. 'reply' and 'next turn' both carry that time, and only the reply belongs
  // to the fork. 'early summary' covers just 'first', while 'late summary' also covers 'next turn'
  // and so reaches past the range.
  for (const [id, role, time, summary] of [
    ['outer summary', 'system', 7, null],
    ['late summary', 'system', 8, 'outer summary'],
    ['early summary', 'system', 9, 'late summary'],
    ['first', 'user', 10, 'early summary'],
    ['second', 'user', 11, 'late summary'],
    ['reply', 'assistant', 20, 'late summary'],
    ['next turn', 'user', 20, 'late summary'],
  ]) {
    add.run(source.sourceTaskId, role, time, summary, { id });
  }
  getDb().exec("INSERT INTO user_message_content VALUES ('second', '[]')");

  const { conversationId } = await callTool('fork_task', source);
  const copies = getMessages(conversationId);
  expect(copies.map(({ content }) => content)).toEqual(['early summary', 'first', 'second', 'reply']);
  // 'first' points at the copy of its summary, not at the original. The links to 'late summary'
  // are dropped, since that one was not copied and the messages would otherwise count as
  // compressed into nothing.
  expect(copies.map(({ compressedInto }) => compressedInto)).toEqual([undefined, copies[0]!.id, undefined, undefined]);
  // The stored content of 'second' has to exist under the id of its copy as well.
  expect(getDb().prepare('SELECT message_id FROM user_message_content').pluck().all()).toContain(copies[2]!.id);
  expect(decisionsOf(conversationId)).toEqual(['deny']);
  expect(getConversation(conversationId)?.title).toBe('New conversation (fork at turn)');
});

test("a fork's worktree is made of the source's repository, and goes again when the fork fails", async () => {
  const source = { ...createSource(createRepository({ 'own.txt': '' }).root), isolateWorktree: true };
  // The workspace in the context is a different repository, so finding own.txt shows that the
  // source's folder decides.
  const { worktreePath } = await callTool('fork_task', source, { workspacePath: createRepository({ a: '' }).root });
  expect(readdirSync(worktreePath)).toContain('own.txt');

  // The title is set by an update right after the conversation is inserted, so the save breaks
  // with a row already written.
  getDb().exec("CREATE TEMP TRIGGER full BEFORE UPDATE ON conversations BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  await expect(callTool('fork_task', source)).rejects.toThrow('disk full');
  // The source and the first fork. The failed one was rolled back.
  expect(listConversations()).toHaveLength(2);
  // The worktree of the first fork stays; that of the failed one was removed.
  expect(readdirSync(join(desktop.userData, 'fork-worktrees'))).toHaveLength(1);
});

test('a token serves one attempt, for its own task, for a minute, while the tree keeps its tasks', () => {
  // Only Date is faked, which is what the expiry compares. Timers stay real.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { id } = createConversation('m');
  const token = () => taskLifecycle.previewDelete(id).previewToken;
  // Both are taken while the tree holds one conversation.
  const [misused, outgrown] = [token(), token()];
  expect(() => taskLifecycle.delete('another', misused)).toThrow(STALE);
  // The right task this time, but the attempt for 'another' has already used the token up.
  expect(() => taskLifecycle.delete(id, misused)).toThrow(STALE);
  // The fork makes the tree two conversations, against one in the preview.
  createConversation('m', { forkedFromId: id });
  expect(() => taskLifecycle.delete(id, outgrown)).toThrow('task descendants changed after preview; preview again');

  const late = token();
  vi.advanceTimersByTime(1);
  const timely = token();
  // With `late` made at t, it is now t + 60001. `late` expired at t + 60000. `timely` was made at
  // t + 1, expires exactly now and is still good.
  vi.advanceTimersByTime(60_000);
  expect(() => taskLifecycle.delete(id, late)).toThrow(STALE);
  expect(taskLifecycle.delete(`conversation:${id}`, timely).conversationIds).toHaveLength(2);
});

test('a deletion takes all of a large tree, with runs newer than the preview, or nothing of it', () => {
  const cleanUp = vi.fn();
  // The result of fill is handed over as the callback that runs when the test ends.
  onTestFinished(conversations.deletionCleanUps.fill([cleanUp]));
  const { id } = createConversation('m');
  const fork = createConversation('m', { forkedFromId: id }).id;
  // Two tokens, because the failing attempt uses up its own.
  const [failing, working] = [1, 2].map(() => taskLifecycle.previewDelete(id).previewToken);
  // Added after the previews: new runs, unlike new conversations, don't make a token stale.
  for (let n = 0; n < 501; n++) addRun(`run ${n}`, { parentConvId: fork });
  // The runs are set to done so that none blocks the deletion as active. The trigger hits only the
  // root, which goes last, so the runs and the fork are already deleted when it aborts.
  getDb().exec(`
    UPDATE agent_runs SET status = 'done';
    CREATE TEMP TRIGGER full BEFORE DELETE ON conversations WHEN old.id = '${id}'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`);

  expect(() => taskLifecycle.delete(id, failing!)).toThrow('disk full');
  // The rollback brought back both conversations and the 501 runs, and no clean-up ran for a
  // deletion that didn't happen.
  expect([listConversations().length, listRuns().length, cleanUp.mock.calls]).toEqual([2, 501, []]);
  getDb().exec('DROP TRIGGER full');
  taskLifecycle.delete(id, working!);
  // The clean-up is called for the fork first, then for the root.
  expect([listConversations(), listRuns(), cleanUp.mock.calls]).toEqual([[], [], [[fork], [id]]]);
});

test('the metadata of a task', async () => {
  const { id } = createConversation('m');
  // The cast lets the test send names that the type forbids, such as 'delete' below.
  const update = (action: string, value?: string) => desktop.call(tasks.updateMetadata, id, action as 'pin', value);
  // The blank is trimmed before the cut, so 160 letters remain rather than 159.
  expect((await update('rename', ` ${'x'.repeat(200)}`)).title).toBe('x'.repeat(160));
  await update('pin');
  expect(await update('close')).toMatchObject({ archived: true, closedAt: expect.any(Number) });
  // Restoring undoes both marks that closing set and leaves the pin alone.
  expect(await update('restore')).toMatchObject({ archived: false, closedAt: null, pinnedAt: expect.any(Number) });
  await expect(update('rename')).rejects.toThrow('rename requires a title');
  // This message comes from the handler, which checks the name before the lifecycle does.
  await expect(update('delete')).rejects.toThrow('invalid lifecycle action');
});

test('Stop aborts the live descendants of a run before it, and settles a run that nothing stands behind', async () => {
  const aborts: string[] = [];
  addRun('top', {});
  // A chain of top, orphan and leaf. Only the outer two get live work below; the orphan is just a
  // row.
  addRun('orphan', { parentRunId: 'top' });
  addRun('leaf', { parentRunId: 'orphan' });
  for (const id of ['top', 'leaf']) {
    const abort = (reason: string) => aborts.push(`${id} ${reason}`);
    enterWork({ id, kind: 'sub-agent', conversationId: null, identityId: null, abort, settled: new Promise(() => {}) });
  }

  // One child, since the orphan has nothing to abort. The leaf is still found through it.
  expect(await desktop.call(tasks.stop, 'top')).toEqual({ stopped: true, wasLive: true, childrenAborted: 1 });
  // The leaf stops before the top, each with its own reason.
  expect(aborts).toEqual(['leaf parent-stopped', 'top user-stop']);
  // Nothing live to abort, so the stored run is settled instead. The second call finds it already
  // aborted and changes nothing.
  expect(await desktop.call(tasks.stop, 'orphan')).toEqual({ stopped: true, wasLive: false });
  expect(await desktop.call(tasks.stop, 'orphan')).toEqual({ stopped: false, wasLive: false, status: 'aborted' });
  // A single notification: repeating the stop sends no other.
  expect(desktop.received(tasks.onNotify)).toMatchObject([{ error: 'aborted by user (handle was not live)' }]);
  await expect(desktop.call(tasks.stop, 'nobody')).rejects.toThrow('not found');
});
