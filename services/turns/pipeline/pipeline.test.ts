/*
 * Sends batches of tool calls through `resolveToolCallWindows` with the real registry, permissions
 * and database, and judges them by three traces: the results in order, the events that the
 * interface received and the rows of recent calls. Each test starts with a fresh task in a
 * worktree whose folder differs from that of its project. Calls that need approval go through
 * `asking`, which waits for the question and hands back a way to answer it; calls expected to need
 * none go through `run`.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import {
  type ApiToolCall,
  type ApprovalScope,
  chat,
  conversation,
  type Decision,
  type Fields,
  plan,
  tools,
} from '#bridge';
import { type NativeToolHandler, nativeTool } from '#services/base';
import { createConversation, registerConversationHandlers } from '#services/conversations';
import { getActiveWorkspace, setActiveWorkspace } from '#services/settings';
import {
  activateLazySurface,
  getUnlockedTools,
  isLazyActive,
  listPolicies,
  mcpTools,
  permissionsService,
  providerToolName,
  toolRegistry,
  upsertPolicy,
} from '#services/tools';
import { useDatabase } from '#tests/database';
import { createRepository } from '#tests/git';
import { tempFolder } from '#tests/temp';
import { registerTools } from '../../../app/tool-catalogue';
import { createProject } from '../../conversations/projects/projects';
import type { CallingTurn } from './call';
import { resolveToolCallWindows } from './windows';

const desktop = useDatabase();
let turn: CallingTurn & { workspacePath: string };
let stop: AbortController;
let projectPath: string;
/**
 * Not reset between tests, so generated call ids stay unique throughout the run.
 */
let callCount = 0;

beforeEach(() => {
  registerTools();
  // Two separate folders, so that a test can tell the folder that policies are stored under from
  // the one that the tools write to.
  projectPath = tempFolder();
  const workspacePath = tempFolder();
  const projectId = createProject({ name: 'Project', path: projectPath }).id;
  const task = createConversation('model', { projectId, kind: 'worktree', worktreePath: workspacePath });
  stop = new AbortController();
  turn = { conversationId: task.id, model: 'model', workspacePath, signal: stop.signal, correlationId: 'turn-1' };
});

/**
 * A string is passed on as it stands, which lets a test send broken JSON or no text at all.
 */
function call(name: string, args: Fields | string = {}, id = `call-${++callCount}`): ApiToolCall {
  return {
    id,
    type: 'function',
    function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
  };
}

const shell = (command: string, more?: Fields) => call('shell_command', { command, ...more });
const patch = (body: string, id?: string) =>
  call('apply_patch', { patch: `*** Begin Patch\n${body}\n*** End Patch` }, id);
/**
 * Reads `turn` at the time of the call, so a test must change the turn before it runs anything.
 */
const run = async (...calls: ApiToolCall[]) => (await resolveToolCallWindows(calls, turn)).map(({ result }) => result);
/**
 * Undefined for a call that never got as far as a row.
 */
const rowOf = ({ id }: ApiToolCall) => toolRegistry.getRecentCalls().find((row) => row.id === id);
const questions = () => desktop.received(tools.onApprovalRequired);
const applyPatch = { subjectKind: 'tool', subject: 'apply_patch' } as const;
const allowTool = (subject: string) =>
  upsertPolicy({ scope: 'global', subjectKind: 'tool', subject, decision: 'allow' });

/** Starts a call, and answers once the user has been asked about it. */
async function asking(asked: ApiToolCall) {
  // Counted before the call starts: the new question is then the one at this index, even when
  // earlier calls have already asked.
  const before = questions().length;
  const results = run(asked);
  await vi.waitFor(() => expect(questions()).toHaveLength(before + 1));
  const question = questions()[before]!;
  // The promise of the results travels inside an object. Returned bare from an async function it
  // would be awaited first, and the test would hang, since the results need the answer.
  return {
    question,
    results,
    async answer(decision: Decision, scope: ApprovalScope = 'once') {
      // The response must come before the await below, for the call does not finish without it.
      permissionsService.respond({ callId: question.callId, decision, scope });
      return (await results)[0];
    },
  };
}

/**
 * The empty schema accepts whatever arguments a test passes, and a read risk without required
 * approval lets the call run without a question.
 */
function addTool(name: string, handler: NativeToolHandler, parallelizable = true): void {
  const facts = { name, title: name, description: '', inputSchema: {}, requiresApproval: false, parallelizable };
  toolRegistry.registerNative(nativeTool({ ...facts, risks: ['read'] }, handler).descriptor, handler);
}

test.each<[string, string, Fields]>([
  ['apply_patch', ' null ', { error: 'empty_tool_parameters', tool: 'apply_patch', required_fields: ['patch'] }],
  ['apply_patch', '{"patch', { error: 'argument_parse_failed', raw_arguments: '{"patch' }],
  [
    'exit_plan_mode',
    'null',
    { error: 'argument_validation_failed', details: ['Tool arguments must be a JSON object.'] },
  ],
  ['apply_patch', '{"patch":1}', { details: ['apply_patch: "patch" expected string, got number'] }],
  ['tool_search', '', { details: ['tool_search: missing required property "query"'] }],
  ['nobody__nothing', '{}', { error: 'unknown_tool', tool: 'nobody__nothing' }],
])('%s with %j is refused before it starts', async (name, text, refusal) => {
  expect(JSON.parse((await run(call(name, text)))[0]!)).toMatchObject(refusal);
  // A refused call leaves neither an event nor a row: the interface never hears that it was made.
  expect([desktop.received(chat.onToolCall), toolRegistry.getRecentCalls()]).toEqual([[], []]);
});

test('"this workspace" is the folder of the project, also for a task in a worktree', async () => {
  // The answer is stored for the project's folder, although the file lands in the worktree.
  await (await asking(patch('*** Add File: a'))).answer('allow', 'workspace');
  expect(listPolicies()).toMatchObject([{ scope: 'workspace', workspacePath: projectPath }]);
  // Covered by the stored policy. If it were not, this call would wait for an answer that nobody
  // gives, and the test would time out.
  await run(patch('*** Add File: b'));
  expect(readdirSync(turn.workspacePath)).toEqual(['a', 'b']);
});

test('without a project, a task in a worktree is under the policies of its repository', async () => {
  const { root, git } = createRepository({ a: 'a' });
  turn.workspacePath = join(tempFolder(), 'tree');
  git('worktree', 'add', turn.workspacePath);
  turn.conversationId = createConversation('model', { kind: 'worktree', worktreePath: turn.workspacePath }).id;
  // An allow for the open folder is there to tempt: if the policy were looked up under that
  // folder, no question would come and `asking` would fail.
  upsertPolicy({ ...applyPatch, scope: 'workspace', workspacePath: getActiveWorkspace(), decision: 'allow' });
  const { question, answer } = await asking(patch('*** Add File: b'));
  // The worktree is traced back to the root of the repository that it was added from.
  expect(question.workspacePath).toBe(root);
  // Answered so that the call does not stay open after the test.
  await answer('deny');
});

test('a fork that works in the open folder is under the policies of that folder', async () => {
  upsertPolicy({ ...applyPatch, scope: 'workspace', workspacePath: projectPath, decision: 'allow' });
  // The fork gets no worktree of its own and works in the folder that is open now, so the allow
  // for the source's project must not cover it.
  turn.workspacePath = setActiveWorkspace(tempFolder()).path;
  registerConversationHandlers();
  const fork = await desktop.call(conversation.fork, { sourceConversationId: turn.conversationId });
  turn.conversationId = fork.conversationId;
  const { question, answer } = await asking(patch('*** Add File: a'));
  expect(question.workspacePath).toBe(turn.workspacePath);
  await answer('deny');
});

test('an allow for a folder that the user opens meanwhile does not reach a running turn', async () => {
  // This task has neither a project nor a worktree, but the running turn keeps the folder that it
  // was given at the start. The allow is stored for the folder that is open, which is another one,
  // and so the call still has to ask.
  turn.conversationId = createConversation('model').id;
  const workspacePath = getActiveWorkspace();
  upsertPolicy({ ...applyPatch, scope: 'workspace', workspacePath, decision: 'allow' });
  const { question, answer } = await asking(patch('*** Add File: a'));
  expect(question.workspacePath).toBe(turn.workspacePath);
  await answer('deny');
});

test('a stored allow does not answer for a dangerous call', async () => {
  // Both tools get a global allow, the broadest there is here, so a question can come just from
  // the danger of the call.
  allowTool('shell_command');
  allowTool('apply_patch');
  // The two calls are dangerous for different reasons. The command itself is harmless and adds no
  // `destructive`; turning off the sandbox adds `sandboxBypass`. The patch has the ordinary risks
  // of its tool, and it is the `fb_` at the start of its id that makes it dangerous.
  const dangers: [ApiToolCall, string[]][] = [
    [shell('true', { dangerously_disable_sandbox: true }), ['write', 'network', 'sandboxBypass']],
    [patch('*** Add File: a', 'fb_1'), ['write', 'destructive']],
  ];
  for (const [danger, risks] of dangers) {
    const { question, answer } = await asking(danger);
    expect(question).toMatchObject({ risks, dangerous: true });
    await answer('deny');
    expect(rowOf(danger)).toMatchObject({ status: 'denied', approvalSource: 'modal+sandbox-bypass' });
  }
});

// The first two rows return the same text: bare, its beginning makes it an error, but with a
// status of its own it succeeds. The interface calls that status "success" where the tool says
// "done".
test.each<[NativeToolHandler, string, string]>([
  [async () => 'Error: x', 'Error: x', 'error'],
  [async () => ({ result: 'Error: x', status: 'done' }), 'Error: x', 'success'],
  [async () => 'Action denied by user.', 'Action denied by user.', 'denied'],
  [() => Promise.reject(new RangeError()), 'Error: RangeError', 'error'],
  [() => Promise.reject('plain'), 'Error: plain', 'error'],
])('only a bare text is classified by its words, case %#', async (handler, result, status) => {
  addTool('probe', handler);
  await run(call('probe'));
  expect(desktop.received(chat.onToolCallResult)).toMatchObject([{ result, status }]);
});

test('a new plan is pushed to the interface', async () => {
  await run(call('update_plan', { steps: [{ text: 'Look around' }] }));
  // The pushed plan is parsed from the tool's own result, so this also shows that the result is
  // JSON.
  expect(desktop.received(plan.onUpdated)).toMatchObject([{ snapshot: { steps: [{ text: 'Look around' }] } }]);
});

test('neighbours that are safe run together, the others alone, and the answers keep their order', async () => {
  const log: string[] = [];
  const work: NativeToolHandler = async ({ name }) => {
    log.push(`+${name}`);
    // Holds "a" back until "b" has ended, which can happen just when both run at once. Run one
    // after the other, "a" would give up after ten seconds and log no end.
    if (name === 'a') await vi.waitFor(() => expect(log).toContain('-b'), 10_000);
    log.push(`-${name}`);
    return String(name);
  };
  addTool('together', work);
  addTool('alone', work, false);
  const step = (tool: string, name: string) => call(tool, { name });
  const results = await run(step('together', 'a'), step('together', 'b'), step('alone', 'c'), step('together', 'd'));
  // "c" must run alone, so it splits the calls into "a b", "c" and "d": "d" could run with others
  // but has no neighbour left. "b" ends before "a", yet the results still read "abcd", in the
  // order of the calls.
  expect([results.join(''), log.join(' ')]).toEqual(['abcd', '+a +b -b -a +c -c +d -d']);
});

/**
 * A call cut short by a stop is stored as an error, with a text that leaves open whether it had
 * any effect.
 */
const CANCELLED = { status: 'error', error: 'Tool call cancelled; already-issued effects may have completed.' };

test('a stop rejects the batch at once, though a call never returns', async () => {
  addTool('quick', async () => 'done');
  // Its handler ignores the signal and never settles, so the batch can end only if it does not
  // wait for the handler.
  addTool('endless', () => new Promise(() => {}));
  const [quick, endless, later] = [call('quick'), call('endless'), call('enter_plan_mode')];
  const results = run(quick, endless, later);
  // Makes sure that the first call is finished, so that the stop finds just the endless one at
  // work.
  await vi.waitFor(() => expect(rowOf(quick)?.status).toBe('done'));
  stop.abort(new Error('stopped'));

  await expect(results).rejects.toThrow('stopped');
  expect(rowOf(endless)).toMatchObject(CANCELLED);
  // The third call had not begun, so there is no row to cancel.
  expect(rowOf(later)).toBeUndefined();
  // The cancelled call sends no result event; the batch reports the stop by rejecting.
  expect(desktop.received(chat.onToolCallResult)).toMatchObject([{ callId: quick.id }]);
});

test('a stop in the tick of an "Allow" still keeps the call from running', async () => {
  const edit = patch('*** Add File: a');
  const { answer } = await asking(edit);
  // `answer` gives its response synchronously, before its first await. The abort on the next line
  // therefore comes after the "Allow" but before the waiting call can go on.
  const answered = answer('allow');
  stop.abort(new Error('stopped'));
  await expect(answered).rejects.toThrow('stopped');
  // Gives a call that went on regardless one round of the event loop to show itself before the
  // checks.
  await new Promise(setImmediate);
  expect(rowOf(edit)).toMatchObject(CANCELLED);
  expect(readdirSync(turn.workspacePath)).toEqual([]);
});

test('an MCP tool is found, called by its alias, and fails as text once its server is gone', async () => {
  // Both the server id and the tool name contain the double underscore that joins them in the
  // alias, so splitting the alias could not tell where one ends. The test expects both names back
  // unchanged.
  const serverId = 'plugin:my__mail';
  const disconnect = mcpTools.fill({
    getAllTools: () => [{ serverId, tools: [{ name: 'send__now' }] }],
    // Echoes what it was given. As this is an object and not a string, the result arrives as JSON
    // text.
    callTool: async (server, tool, args) => ({ server, tool, args }),
  });
  // Also runs when an expectation fails, so that the stub does not reach the next test. On the way
  // through it is the second disconnect.
  onTestFinished(disconnect);
  const alias = providerToolName(`${serverId}__send__now`);
  // The search answers with the alias, which is the name that the model has to call.
  expect(JSON.parse((await run(call('tool_search', { query: 'send__now' })))[0]!).unlocked).toEqual([alias]);

  const sent = await (await asking(call(alias, { to: 'me' }))).answer('allow');
  expect(JSON.parse(sent!)).toEqual({ server: serverId, tool: 'send__now', args: { to: 'me' } });
  expect(desktop.received(chat.onToolCall)).toMatchObject([{ serverId, toolName: 'send__now', providerKind: 'mcp' }]);

  const { answer } = await asking(call(alias));
  // The server goes away between the question and the answer, so the call was valid when it was
  // approved and fails just as it is sent.
  disconnect();
  expect(await answer('allow')).toBe(`Error: MCP server '${serverId}' is not connected`);
});

test('the third blank search sends a task back to the full surface', async () => {
  const { conversationId } = turn;
  const search = (query: string) => call('tool_search', { query });
  activateLazySurface(conversationId);
  // The first query is a real one, and a single space counts as blank like an empty text. That
  // makes two blank searches, one short of the limit, so the lazy surface is still active.
  await run(search('select:shell_list'), search(' '), search(''));
  expect(isLazyActive(conversationId)).toBe(true);
  // A further batch brings the third, so the count lasts from one batch to the next.
  expect(JSON.parse((await run(search('')))[0]!)).toMatchObject({ malformedCount: 3 });
  // Activating again changes nothing after the fallback: the task keeps the full surface, and its
  // list of unlocked tools is empty.
  activateLazySurface(conversationId);
  expect([isLazyActive(conversationId), getUnlockedTools(conversationId)]).toEqual([false, []]);
});
