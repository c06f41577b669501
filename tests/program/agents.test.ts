// Sub-agents and strategies in the real program, called by a model in the course of its turn.

import { afterEach, beforeEach, expect, test } from 'vitest';
import { agents, chat, conversation, type Fields, permissions, settings, tools, turn } from '#bridge';
import { hold, useView } from '#tests/view';

const view = useView<typeof import('./turns.test-page')>({ page: new URL('./turns.test-page.tsx', import.meta.url) });
/**
 * Set anew before each test; the helpers below read it when they are called, so they always
 * address the current test's task.
 */
let task: string;

beforeEach(async () => {
  await view.open();
  // With a limit of 0 the runs below are not stopped for their tokens; the test of the ceiling
  // sets 1.
  await view.call(settings.set, { orchestrationEnabled: true, orchMaxTokensPerRun: 0, toolSurface: 'full' });
  for (const tool of ['multi_agent_run', 'agent_fanout']) await view.call(permissions.setGlobalPolicy, tool, 'allow');
  task = (await view.call(conversation.create, view.provider.model)).id;
});
// Fails a test whose requests the scripted provider refused, even if its own checks passed.
afterEach(() => expect(view.provider.requests.flatMap(({ refusal }) => refusal ?? [])).toEqual([]));

/**
 * Settles when the turn is over. A test that has to act in the middle of a turn keeps the promise
 * and awaits it later.
 */
const send = (content: string) => view.call(chat.send, { conversationId: task, model: view.provider.model, content });
const chatsOf = (role: string) =>
  view.provider.chats.filter(({ messages }) => String(messages[0]?.content).includes(`<role>${role}</role>`));
/**
 * Reads the newest request, so it has to be called after the turn in question and before another
 * one starts.
 */
const systemPrompt = () => String(view.provider.chats.at(-1)?.messages[0]?.content);
/**
 * Row order is the order in which the runs were stored, so the checks can compare the list with
 * the order of the tasks.
 */
const runs = () => select('id, status, error FROM agent_runs WHERE parent_conv_id = ? ORDER BY rowid');
/**
 * Counts only notices that have not yet been delivered.
 */
const notices = () => select('kind FROM async_events WHERE conversation_id = ? AND delivered_at IS NULL');

function callRoles(roles: string[]) {
  return {
    call: 'multi_agent_run',
    args: { tasks: roles.map((role) => ({ role, prompt: 'Go on', context: 'Facts' })) },
  };
}

/**
 * The query is what follows SELECT, and it needs exactly one placeholder, which receives the
 * task's id.
 */
function select(query: string) {
  return view.inBackEnd(({ db }, { query, task }) => db.getDb().prepare(`SELECT ${query}`).all(task) as Fields[], {
    query,
    task,
  });
}

async function toolResult() {
  const messages = await view.call(conversation.getMessages, task);
  // Without a tool message this parses "null" and returns null, so a check fails on its value and
  // not on a parse error.
  return JSON.parse(messages.findLast(({ role }) => role === 'tool')?.content ?? 'null');
}

async function steer(text: string, targetAgentRunId?: string) {
  // The running turn's id is read just before the steer that names it. With a run id the steer
  // goes to that role, without one to the task itself.
  const expectedTurnId = (await view.call(turn.getState, task)).activeTurn?.turnId;
  const address = { conversationId: task, expectedTurnId, targetAgentRunId };
  await view.call(turn.steer, { ...address, deliveryMode: 'steer', input: [{ type: 'text', text }] });
}

test('roles answer in the order of their tasks, and one that fails does not fail the others', async () => {
  // Replies given by when are matched on the request, so the roles may ask in any order; script
  // serves the task's own turn.
  view.provider.when('<role>planner', 'A plan');
  view.provider.when('<role>reader', { status: 500, message: 'Out of order' });
  view.provider.when('<role>reviewer', 'A review');
  view.provider.script(callRoles(['planner', 'reader', 'reviewer']), 'Done');
  await send('Go');

  expect(await toolResult()).toMatchObject({
    results: [{ output: 'A plan' }, { output: null, error: '500 Out of order' }, { output: 'A review' }],
    synthesisNotes: '2 of 3 sub-agent(s) returned. The rest errored or timed out; weigh them accordingly.',
  });
  expect((await runs()).map(({ status }) => status)).toEqual(['done', 'error', 'done']);
  const calls = await view.call(tools.getCallsForConversation, task);
  // The whole call counts as an error because one role failed, though two are done. Sorting keeps
  // the check independent of the order in which calls are stored.
  expect(calls.map(({ name, status }) => `${name} ${status}`).sort()).toEqual([
    'multi_agent_run error',
    'multi_agent_run:planner done',
    'multi_agent_run:reader error',
    'multi_agent_run:reviewer done',
  ]);
  // The results were returned within the turn, so no notice is left to announce them.
  expect(await notices()).toEqual([]);
});

test('a steered role answers again while its tool call waits', async () => {
  const pause = hold();
  view.provider.when('<role>planner', [pause, 'First plan'], 'Second plan');
  view.provider.script(callRoles(['planner']), 'Done');
  const sent = send('Go');
  // The steer needs the run's id, so it waits for the row. The hold keeps the first answer
  // unfinished until the steer is in.
  await expect.poll(runs).toHaveLength(1);
  await steer('Shorter', String((await runs())[0]?.id));
  pause.release();
  await sent;

  expect(chatsOf('planner')[1]?.messages).toMatchObject([
    { role: 'system' },
    { role: 'user' },
    { role: 'assistant', content: 'First plan' },
    { role: 'user' },
  ]);
  expect(await toolResult()).toMatchObject({ results: [{ output: 'Second plan' }] });
});

test('after a steer of the task, the next prompt holds every answer of the roles, once', async () => {
  const pause = hold();
  const answers = ['planner', 'reader'].map((role) => `The ${role} has much to say.${' More.'.repeat(100)}`);
  // Both roles wait on the same hold, so one release lets both finish.
  view.provider.when('<role>planner', [pause, answers[0]!]);
  view.provider.when('<role>reader', [pause, answers[1]!]);
  view.provider.script(callRoles(['planner', 'reader']), 'Heard', 'Seen', 'Bye');
  const sent = send('Go');
  await expect.poll(runs).toHaveLength(2);
  // Steering the task ends the wait of the tool call: it returns without results and lists both
  // runs as pending.
  await steer('Something else first');
  await sent;
  const pendingAgentRunIds = (await runs()).map(({ id }) => id);
  expect(await toolResult()).toMatchObject({ results: [], waitDisposition: 'steered', pendingAgentRunIds });

  pause.release();
  // Two roles finish, but a single notice covers them.
  await expect.poll(notices).toHaveLength(1);
  await send('And now?');
  // Splitting a text at an answer gives one piece more than there are occurrences: two pieces mean
  // that it is there once.
  expect(answers.map((answer) => systemPrompt().split(answer).length - 1)).toEqual([1, 1]);
  await send('Thanks');
  // The answers were delivered with the prompt before, so this one no longer carries them.
  expect(systemPrompt()).not.toContain(answers[0]);
});

test("after a steered fan-out, the next prompt holds the winner's output", async () => {
  const pause = hold();
  view.provider.when('You are judging', '{"winnerIndex": 1}');
  // The first request gets the held reply and the second "The winner". The judge's index of 1
  // counts from zero and so picks the second.
  view.provider.when(({ messages }) => messages[0]?.content === 'Name it', [pause, 'The loser'], 'The winner');
  view.provider.script({ call: 'agent_fanout', args: { task: 'Name it' } }, 'Heard', 'Seen');
  const sent = send('Go');
  await expect.poll(() => view.call(agents.list, task)).toHaveLength(1);
  await steer('Something else first');
  await sent;
  pause.release();
  await expect.poll(notices).toHaveLength(1);
  await send('And now?');
  expect(systemPrompt()).toContain('"output":"The winner"');
});

test('a fan-out stops at its token ceiling, and its identity is charged', async () => {
  await view.call(settings.set, { orchMaxTokensPerRun: 1 });
  view.provider.script({ call: 'agent_fanout', args: { task: 'abcd' } }, '12345678', 'Done');
  await send('Go');

  const { winner, breachNote } = await toolResult();
  // A single request without streaming means that the fan-out stopped after its first answer and
  // did not ask a judge.
  expect([winner, view.provider.chats.filter(({ stream }) => !stream).length]).toEqual([null, 1]);
  expect(breachNote).toMatch(
    /^Orchestrated run stopped: token budget exceeded: 3 > 1\. Spent 3 tokens \/ \d+s of active/,
  );
  // The sums agree with four characters to a token: 1 for "abcd" and 2 for "12345678", together 3
  // against a ceiling of 1.
  expect(await view.call(agents.list, task)).toMatchObject([{ tokensSpent: 3 }]);
});

test.each([
  ['a quit', undefined, 'subagent aborted'],
  ['a crash', 'kill', 'aborted: application restarted'],
] as const)('a role that outlived its turn is not left running by %s', async (_, how, error) => {
  // The planner never answers, so its run is still open when the steered turn has ended.
  view.provider.when('<role>planner', { stall: true });
  view.provider.script(callRoles(['planner']), 'Heard');
  const sent = send('Go');
  await expect.poll(runs).toHaveLength(1);
  await steer('Something else first');
  await sent;
  await view.restart(how);
  // The error tells the two cases apart. A killed program cannot update its rows, so after a crash
  // the run is closed by the next start.
  await expect.poll(runs).toMatchObject([{ status: 'aborted', error }]);
});
