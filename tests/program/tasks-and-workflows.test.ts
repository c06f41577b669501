// Tasks that a model spawns and forks, their deletion, and workflows, in the real program with real git.

import { existsSync, readFileSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { askUser, chat, conversation, type Fields, memory, permissions, settings, tasks, workflows } from '#bridge';
import { createRepository } from '#tests/git';
import { tempFolder } from '#tests/temp';
import { hold, useView } from '#tests/view';

type Page = typeof import('./tasks-and-workflows.test-page');
const view = useView<Page>({ page: new URL('./tasks-and-workflows.test-page.tsx', import.meta.url) });

beforeEach(async () => {
  await view.open();
  await view.call(settings.set, { orchestrationEnabled: true, toolSurface: 'full' });
});
// Runs after each test, so a request that the provider refused or an error that the page was told
// of fails a test whose own checks passed.
afterEach(async () => {
  expect(view.provider.requests.flatMap(({ refusal }) => refusal ?? [])).toEqual([]);
  expect(await view.inPage(({ errors }) => errors)).toEqual([]);
});

/**
 * One call that starts a single agent. A turn with it needs three replies: the call, the agent's
 * answer and the closing answer.
 */
const ONE_ROLE = { call: 'multi_agent_run', args: { tasks: [{ role: 'reader', prompt: 'Read', context: 'Text' }] } };

const newTask = async (worktreePath?: string) =>
  (await view.call(conversation.create, view.provider.model, { worktreePath })).id;
const send = (conversationId: string, content = 'Hello') =>
  view.call(chat.send, { conversationId, model: view.provider.model, content });
const scriptOf = (body: string) => `export const meta = { name: 'test', description: 'd' };\n${body}`;
const startScript = async (body: string, concurrencyCap?: number) =>
  (await view.call(workflows.runInline, { script: scriptOf(body), concurrencyCap })).runId;
const progress = () => view.inPage(({ progress }) => progress);
/**
 * Finds the event that ends a run, whether it finished or failed, and gives undefined while the
 * run goes on. That is why the tests poll it.
 */
const endOf = (runId: string) =>
  view.inPage(
    ({ progress }, runId) => progress.find((one) => one.runId === runId && /^(finished|errored)$/.test(one.kind)),
    runId,
  );

/**
 * Makes the model call one tool in a turn of the task. The result is read from the stored
 * messages, where the last one with the role tool belongs to this call.
 */
async function callTool(task: string, call: string, args: Fields) {
  view.provider.script({ call, args }, 'Done');
  await send(task);
  const messages = await view.call(conversation.getMessages, task);
  return JSON.parse(messages.findLast(({ role }) => role === 'tool')!.content);
}

/**
 * Lists the ids of a task's turns from the task graph, the first turn first. The fork tool takes
 * such an id as the point to fork at.
 */
async function turnsOf(task: string) {
  const { descendants } = await view.call(tasks.readGraphTask, task);
  return descendants.filter(({ kind }) => kind === 'turn').map(({ metadata }) => metadata.entityId);
}

test('a spawned task gets a worktree in a repository and none in a plain folder, and its source hears of it', async () => {
  const args = { title: 'Fix login', prompt: 'Find the cause', tldr: 'Session expires' };
  const source = await newTask(createRepository({ 'a.txt': 'a' }).root);
  const { taskId, conversationId, worktreePath, branch } = await callTool(source, 'spawn_task', args);

  expect(branch).toBe(`oskavel-agent/${taskId}`);
  expect(existsSync(join(worktreePath, 'a.txt'))).toBe(true);
  expect(await view.call(conversation.get, conversationId)).toMatchObject({ kind: 'worktree', messageCount: 2 });
  // The source gets one system message about the spawned task. The model learns of it only in the
  // next request, which is why another message is sent before the check below.
  expect((await view.call(conversation.getMessages, source)).filter(({ role }) => role === 'system')).toHaveLength(1);
  view.provider.otherwise('Noted');
  await send(source);
  expect(view.provider.chats.at(-1)?.messages[0]?.content).toContain(
    '- [tasks:spawn-completed] Fix login: Session expires',
  );

  // A folder without a repository cannot have a worktree, so the same call makes a local task
  // here.
  const local = await callTool(await newTask(tempFolder()), 'spawn_task', args);
  expect(await view.call(conversation.get, local.conversationId)).toMatchObject({ kind: 'local', worktreePath: null });
});

test('a fork at the fifth turn of a compressed task knows nothing of the later ones', async () => {
  const source = await newTask();
  // Forty turns of 4,000 tokens each pass three quarters of the window twice.
  view.provider.script(...Array(40).fill('word '.repeat(3200)));
  // Turns are sent one after the other, so the fifth id in the graph belongs to "Question 5." when
  // the fork is made.
  for (let turn = 1; turn <= 40; turn++) await send(source, `Question ${turn}.`);
  const messages = await view.call(conversation.getMessages, source);
  // Two summaries prove that the history was compressed twice. Without that, the fork would only
  // have to cut a plain list of messages.
  expect(messages.filter(({ content }) => content.startsWith('<conversation_summary>'))).toHaveLength(2);

  const args = { sourceTaskId: source, turnId: (await turnsOf(source))[4] };
  // The call is made from another new task, so it adds no turn to the source.
  const fork = await callTool(await newTask(), 'fork_task', args);
  view.provider.otherwise('Noted');
  await send(fork.conversationId);
  // Collects each question number in the whole request, including any summary. A summary that
  // covers later turns would bring in numbers above 5. The message "Hello" itself adds no match.
  const asked = JSON.stringify(view.provider.chats.at(-1)).match(/Question \d+/g);
  expect(asked).toEqual([1, 2, 3, 4, 5].map((turn) => `Question ${turn}`));
});

test('a tree is deleted beside 10,000 other nodes once nothing in it runs, also after a crash', async () => {
  // The rows go straight into the table and belong to no task of this test. Preview and deletion
  // have to find the right tree among them.
  await view.inBackEnd(({ db }) => {
    db.getDb().exec(`
      WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < 10000)
      INSERT INTO agent_runs (id, agent_type, label, status, started_at) SELECT n, 'a', 'a', 'done', 9e12 FROM numbers`);
  });
  const root = await newTask(createRepository({ 'a.txt': 'a' }).root);
  await view.call(permissions.setGlobalPolicy, ONE_ROLE.call, 'allow');
  // Replies in the order of the calls: the turn starts an agent, the agent answers, and the turn
  // closes.
  view.provider.script(ONE_ROLE, 'Read it', 'Done');
  await send(root);
  const args = { sourceTaskId: root, turnId: (await turnsOf(root))[0], isolateWorktree: true };
  const { conversationId: fork, worktreePath } = await callTool(root, 'fork_task', args);
  const preview = await view.call(tasks.previewDelete, root);
  // An array with one matcher also fixes the length, so the tree must hold exactly one agent run
  // and one identity.
  const one = [expect.any(String)];
  expect(preview).toMatchObject({ conversationIds: [root, fork], agentRunIds: one, identityIds: one });

  const asked = view.provider.chats.length;
  // The agent's call never gets an answer, which keeps both the agent and the turn of the fork
  // running.
  view.provider.script(ONE_ROLE, { stall: true });
  // The back end is killed before this turn can end, so its rejection is expected and swallowed.
  send(fork).catch(() => {});
  // Two more calls, the turn's and the agent's, show that the agent has really started before the
  // deletion is tried.
  await expect.poll(() => view.provider.chats).toHaveLength(asked + 2);
  const [turn] = await turnsOf(fork);
  await expect(view.call(tasks.deleteGraphTask, root, preview.previewToken)).rejects.toThrow(
    new RegExp(`blocked by active descendants: conversation:${fork}, .*turn:${turn}`),
  );

  // A kill gives the back end no chance to record that the turn and the agent ended. After the
  // restart they must stop counting as active, or the tree could never be deleted.
  await view.restart('kill');
  await expect.poll(async () => (await view.call(tasks.previewDelete, root)).activeNodeIds).toEqual([]);
  // The wait begins while the task still exists and is awaited only after the deletion, so it is
  // the deletion that must end it, long before its five minutes are over.
  const wait = expect(view.call(tasks.waitGraph, [{ taskId: root }], 300_000)).rejects.toThrow('task not found');
  // The token comes from a new preview, since the first one was made before the fork had its turn
  // and before the restart.
  await view.call(tasks.deleteGraphTask, root, (await view.call(tasks.previewDelete, root)).previewToken);
  await wait;
  // Looks in three tables for rows that still belong to either task. The two ids fill the two
  // placeholders of each query.
  const left = await view.inBackEnd(
    ({ db }, ids) =>
      ['conversations WHERE id', 'agent_runs WHERE parent_conv_id', 'agent_identities WHERE scope_id'].flatMap((rows) =>
        db.getDb().prepare(`SELECT id FROM ${rows} IN (?, ?)`).all(ids),
      ),
    [root, fork],
  );
  expect(left).toEqual([]);
  // Deletion removes the records but leaves the worktree folder on disk.
  expect(existsSync(worktreePath)).toBe(true);
});

test('Stop ends a script that asks or loops for ever, and neither holds up another run', async () => {
  // This memory is the bait: the asking script deletes it in its last line, if it ever gets there.
  await view.call(memory.write, { name: 'x', type: 'user', body: 'Kept' });
  view.provider.when('Second', { status: 500 });
  view.provider.otherwise(({ messages }) => String(messages.at(-1)?.content));
  // The script swallows the failure of its question. An aborted question alone would therefore let
  // it go on to the deletion, so Stop has to end the script itself.
  const asking = await startScript(`
    await askUser({ question: 'Sure?', header: 'h', options: [{ label: 'a' }, { label: 'b' }], timeoutMs: 600000 })
      .catch(() => {});
    await memory.delete('x')`);
  // The loop never gives control back, so a stop that waits for the script to cooperate would have
  // no effect. The log line before it shows when the loop is about to begin.
  const looping = await startScript("await agent('x'); log('looping'); for (;;) {}");
  await expect.poll(progress).toContainEqual({ runId: looping, kind: 'log', message: 'looping' });
  await expect.poll(() => view.call(askUser.list)).toHaveLength(1);

  const third = await startScript("return parallel(['First', 'Second', 'Third'].map((word) => () => agent(word)))");
  // The refused agent becomes null at its own place and does not fail the other two. It still
  // counts among the three finish events checked below.
  await expect.poll(() => endOf(third)).toMatchObject({ finalResult: ['First', null, 'Third'] });
  const kinds = (await progress()).filter(({ runId }) => runId === third).map(({ kind }) => kind);
  expect(kinds.filter((kind) => /started|finished/.test(kind))).toEqual(['started', 'finished']);
  expect(kinds.filter((kind) => kind === 'agent:finish')).toHaveLength(3);

  for (const runId of [asking, looping]) {
    await view.call(workflows.stop, runId);
    await expect.poll(() => endOf(runId)).toEqual({ runId, kind: 'errored', error: 'workflow aborted' });
  }
  expect(await view.call(askUser.list)).toEqual([]);
  expect((await view.call(memory.read, 'x')).body).toContain('Kept');
});

test('a run that was killed resumes from the whole lines of its journal', async () => {
  const journalDir = tempFolder();
  const script = scriptOf("const all = []; for (const step of 'abcd') all.push(await agent(step)); return all");
  const input = { script, journalDir };
  // The first run uses up three replies and hangs at step c. The rest are for the resumed run: a
  // reply "B again" in its output means that step b was really asked again.
  view.provider.script('A', 'B', { stall: true }, 'B again', 'C', 'D');
  // The promise is not waited for, because the run hangs on its third step until the kill.
  await view.inBackEnd(({ agents }, input) => void agents.startWorkflow(input), { ...input, runId: 'first' });
  await expect.poll(() => view.provider.chats).toHaveLength(3);
  await view.restart('kill');
  const first = join(journalDir, 'first.jsonl');
  // Cutting 150 bytes off the end tears the record of step b and leaves that of step a whole. So
  // "A" comes from the journal, and b, c and d are asked of the model.
  truncateSync(first, statSync(first).size - 150);

  const resumed = { ...input, runId: 'second', resumeFromRunId: 'first' };
  const { output } = await view.inBackEnd(({ agents }, input) => agents.startWorkflow(input).promise, resumed);
  expect(output).toEqual(['A', 'B again', 'C', 'D']);
  // The resumed run keeps a journal of its own, which ends with a complete line for the finish.
  expect(readFileSync(join(journalDir, 'second.jsonl'), 'utf8')).toMatch(/\{"type":"finished".*\n$/);
});

test('of 1,001 steps 16 run at once and the last is refused, while 100 turns pass beside them', async () => {
  // The first answer is held back, so the first 16 steps stay open and the count of calls can
  // settle at 16 before any step ends.
  const firstAnswers = hold();
  view.provider.when('A step', [firstAnswers, 'Done']);
  view.provider.otherwise('Done');
  // A refused step gives its error as text and does not end the script. The set reduces 1,001
  // results to the two different ones, in the order in which they first appear.
  const body = `const steps = Array.from({ length: 1001 }, () => agent('A step', { timeoutMs: 600000 }).catch(String));
    return [...new Set(await Promise.all(steps))]`;
  const runId = await startScript(body, 16);
  await expect.poll(() => view.provider.chats).toHaveLength(16);
  firstAnswers.release();
  const task = await newTask();
  // These turns use the same back end while the steps go on, so each must get through although the
  // run has a long queue.
  for (let turn = 0; turn < 100; turn++) await send(task);

  const finalResult = ['Done', 'WorkflowAgentCapError: workflow: total-agent cap (1000) reached'];
  await expect.poll(() => endOf(runId), { timeout: 100_000 }).toMatchObject({ finalResult });
  // Replays the events in order, adding one at each start and taking one off at each finish. The
  // highest value must be exactly 16: more would break the cap, and fewer would mean that it was
  // never used in full.
  let running = 0;
  let most = 0;
  for (const { kind } of await progress()) {
    running += Number(kind === 'agent:start') - Number(kind === 'agent:finish');
    most = Math.max(most, running);
  }
  expect(most).toBe(16);
});
