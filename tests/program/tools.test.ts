// Tool calls in the real program: what the model asks for, what the user allowed, and what happens on disk.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import {
  type ApprovalScope,
  conversation,
  type Decision,
  hooks,
  type PolicyInput,
  permissions,
  settings,
  tools,
} from '#bridge';
import { put } from '#tests/commands';
import type { Reply } from '#tests/provider';
import { useView } from '#tests/view';

const view = useView<typeof import('./turns.test-page')>({ page: new URL('./turns.test-page.tsx', import.meta.url) });
let task: string;

// Policies and hooks outlast a test, so those of the one before are removed first. Each test also
// gets its own task, which keeps its calls apart.
beforeEach(async () => {
  await view.open();
  for (const { id } of await policies()) await view.call(permissions.deletePolicy, id);
  for (const { id } of await view.call(hooks.list)) await view.call(hooks.delete, id);
  await view.call(settings.set, { toolSurface: 'full' });
  task = (await view.call(conversation.create, view.provider.model)).id;
});

const shell = (command: string) => ({ call: 'shell_command', args: { command } });
const patch = (body: string) => ({ call: 'apply_patch', args: { patch: `*** Begin Patch\n${body}\n*** End Patch` } });
const file = (name: string) => join(view.workspace, name);
const policies = async () => (await view.call(permissions.listPolicies)).policies;
const addPolicy = (policy: PolicyInput) => view.call(permissions.addPolicy, policy);
const allow = (toolId: string) => view.call(permissions.setGlobalPolicy, toolId, 'allow');
/**
 * Calls are listed with the newest first.
 */
const lastCall = async () => (await view.call(tools.getCallsForConversation, task))[0]!;
const lastResult = () => String(view.provider.chats.at(-1)!.messages.at(-1)!.content);
const logged = (toolCallId: string) =>
  view.inBackEnd(({ eventLog }, toolCallId) => eventLog.listEvents({ toolCallId, order: 'asc' }), toolCallId);
const received = async (name: string) =>
  (await view.inPage((page) => page.events)).filter((event) => event.name === name).map(({ payload }) => payload);

/** A turn of one call. Answers the result as the model read it. */
async function run(call: Reply): Promise<string> {
  // The model first asks for the tool and then, once it has the result, closes the turn. The
  // result is therefore the last message of the last request.
  view.provider.script(call, 'Done');
  const request = { conversationId: task, model: view.provider.model, content: 'Go' };
  expect(await view.page.evaluate((request) => window.api.chat.send(request), request)).toMatchObject({
    success: true,
  });
  return lastResult();
}

/**
 * Waits until the page has received exactly this many requests for approval since it was loaded,
 * and answers with the latest. One request too many fails as well.
 */
async function question(number: number) {
  await expect.poll(() => received('approval')).toHaveLength(number);
  return (await received('approval')).at(-1)!;
}

/** A turn of one call, about which the user must be asked. */
async function runAsked(call: Reply, decision: Decision = 'allow', scope: ApprovalScope = 'once'): Promise<string> {
  // Earlier requests stay in the page's list, so the new one is awaited as one more than there
  // were.
  const asked = (await received('approval')).length;
  // Not awaited yet, since the turn cannot end before the approval below is given. If the call
  // needs no approval, the wait for the question fails, so this function also proves that the user
  // was asked.
  const result = run(call);
  await view.call(tools.respondToApproval, { callId: String((await question(asked + 1)).callId), decision, scope });
  return result;
}

test.each([
  ['LF', '\n'],
  ['CR LF', '\r\n'],
])('an allowed patch on %s files is applied, recorded and announced', async (folder, end) => {
  const [a, b, c] = ['a.txt', 'b.txt', 'c.txt'].map((name) => `${folder}/${name}`) as [string, string, string];
  put(file(b), `one${end}two${end}`);
  put(file(c), '');
  // A plus sign with nothing after it adds an empty line. The patch text itself uses LF in both
  // cases.
  const result = await runAsked(
    patch(`*** Add File: ${a}\n+x\n+\n*** Update File: ${b}\n-two\n+2\n*** Delete File: ${c}`),
  );

  expect(result).toBe(`Applied 3 change(s): +1, ~1, -1\n+ ${a}\n~ ${b}\n- ${c}`);
  const texts = readdirSync(file(folder)).map((name) => readFileSync(join(file(folder), name), 'utf8'));
  // Only two files are left, as the third was deleted. The new file has LF in both cases, while
  // the changed one keeps the line ends it had, also on the replaced line.
  expect(texts).toEqual(['x\n\n', `one${end}2${end}`]);
  const call = await lastCall();
  expect(call).toMatchObject({ status: 'done', result, approvalSource: 'modal' });
  const types = (await logged(call.id)).map(({ type }) => type);
  // The comparison is exact, so each event is recorded once and in this order.
  expect(types).toEqual(['tool.call.started', 'tool.call.approved', 'tool.call.completed']);
  expect(await received('tool-call')).toMatchObject([{ callId: call.id, serverId: 'internal', title: 'Apply patch' }]);
  expect(await received('tool-call-result')).toMatchObject([{ callId: call.id, result, status: 'success' }]);
});

test('a deny beats an allow, and nobody is asked', async () => {
  const inTask = { scope: 'conversation', conversationId: task } as const;
  // The allow is the more specific of the two: it names the tool and this task, while the deny
  // covers a kind of risk everywhere. The deny must win all the same.
  await addPolicy({ ...inTask, subjectKind: 'tool', subject: 'shell_command', decision: 'allow' });
  const deny = await addPolicy({ scope: 'global', subjectKind: 'risk', subject: 'write', decision: 'deny' });

  expect(await run(shell('touch denied'))).toBe('Action denied by user.');
  const call = await lastCall();
  // The record names the policy that decided, so the id has to be that of the deny.
  expect(call).toMatchObject({ status: 'denied', approvalSource: `policy:${deny.id}` });
  expect(await logged(call.id)).toMatchObject([{ type: 'tool.call.started' }, { type: 'tool.call.denied' }]);
  expect([await received('approval'), existsSync(file('denied'))]).toEqual([[], false]);
});

test('a dangerous command asks despite a standing allow, and again after a reload', async () => {
  await allow('shell_command');
  // Shows first that the standing allow works, as this harmless command runs without a question.
  expect(await run(shell('git status'))).toMatch(/^Exit: /);
  expect(await received('approval')).toEqual([]);

  // The reload takes the answer to this request with it.
  run(shell('git reset --hard')).catch(() => {});
  const asked = await question(1);
  expect(asked).toMatchObject({ risks: ['write', 'network', 'destructive'], dangerous: true });
  // The list of events starts again with the new page. That question 1 is there once more means
  // that the back end sent the open request again, with the same content.
  await view.open();
  expect(await question(1)).toEqual(asked);

  // The turn outlived the page that started it, so an answer from the new page still completes it.
  await view.call(tools.respondToApproval, { callId: String(asked.callId), decision: 'allow', scope: 'once' });
  await expect.poll(() => received('turn-settled')).toMatchObject([{ status: 'completed' }]);
  expect(await lastCall()).toMatchObject({ approvalSource: 'modal+sandbox-bypass' });
  // The events are listed in ascending order: the first is the start of the call and the second is
  // the approval.
  expect((await logged(String(asked.callId)))[1]).toMatchObject({ type: 'tool.call.approved', actorKind: 'user' });
});

test('a permission granted once opens nothing else', async () => {
  const request = (scope: string) => ({ call: 'request_permissions', args: { scope, reason: 'to work' } });
  expect(await runAsked(request('write_path'))).toBe('Approved (scope=write_path)');
  // Each of these calls must raise its own question, or runAsked fails. The permission for writing
  // a path opens neither the shell nor the next request.
  await runAsked(shell('true'));
  await runAsked(request('shell'));
  // A decision for one time is not stored as a policy.
  expect(await policies()).toEqual([]);
});

test('plan mode holds back what mutates, and only the hooks after a call hear of it', async () => {
  await run({ call: 'enter_plan_mode', args: {} });
  // The hooks are made after plan mode was entered, so that call leaves no line in the output
  // checked below.
  for (const event of ['preToolUse', 'postToolUse'] as const) {
    await view.call(hooks.create, { event, label: 'watch', command: 'log(toolName)' });
  }
  expect(await run(patch('*** Add File: planned'))).toMatch(/^Blocked: plan mode is active/);
  expect(await lastCall()).toMatchObject({ status: 'denied', approvalSource: 'plan-mode' });
  // Both hooks would print the tool's name. The single line shows that a blocked call never
  // reaches the hooks before a call, but is still reported to those after it.
  await expect.poll(() => view.output().match(/\[hook .*/g)).toEqual(['[hook postToolUse:watch] apply_patch']);
  expect(existsSync(file('planned'))).toBe(false);

  await run({ call: 'exit_plan_mode', args: '' });
  // The same patch is asked about and applied once plan mode has ended, so it was the mode that
  // held it back.
  await runAsked(patch('*** Add File: planned'));
  expect(existsSync(file('planned'))).toBe(true);
});

test('a hook that throws blocks the call', async () => {
  await allow('shell_command');
  // The hook sees the arguments of the call and throws only for a command that contains "push".
  // The text of its error ends up in the result that the model reads.
  const command = 'if (args.command.includes("push")) throw new Error("no push")';
  await view.call(hooks.create, { event: 'preToolUse', label: 'guard', command });

  expect(await run(shell('touch push'))).toBe('Blocked by hook: no push');
  // The second command passes the same hook, which shows that it blocks by its condition and not
  // in general.
  await run(shell('touch pull'));
  expect([existsSync(file('push')), existsSync(file('pull'))]).toEqual([false, true]);
  expect(await received('tool-call-result')).toMatchObject([{ status: 'denied' }, { status: 'success' }]);
});

test('no event keeps a secret that a command named or printed', async () => {
  // The value appears twice, as an assignment in the command and as a JSON field in its output.
  // The model still reads the output unchanged; only the stored events must be redacted.
  await runAsked(shell(`API_KEY=hunter2; echo "{\\"password\\": \\"$API_KEY\\"}"`));
  expect(lastResult()).toContain('hunter2');
  // The whole table is searched, so a copy in any column of any event would be found.
  const events = await view.inBackEnd(({ db }) => db.getDb().prepare('SELECT * FROM events').all());
  expect(JSON.stringify(events)).toContain('API_KEY=[redacted]');
  expect(JSON.stringify(events)).not.toContain('hunter2');
});

test('a large result becomes a preview, and a page of it arrives whole', async () => {
  // No command prints this much, since the shell tool cuts its output. A user's answer is passed on whole.
  const label = Array.from({ length: 20_000 }, (_, index) => String(index).padStart(5, 'x')).join('');
  const options = [{ label: 'Yes' }, { label: 'No' }];
  // The page answers the question by itself as soon as it is asked. The label is none of the
  // options offered, and it reaches the tool result in full.
  await view.page.evaluate((label) => {
    const { askUser } = window.api;
    askUser.onAwaiting(({ requestId }) => askUser.respond({ requestId, answer: { kind: 'single', label } }));
  }, label);
  const preview = await run({ call: 'ask_user_question', args: { question: 'Which?', header: 'Choice', options } });

  const ref = /ref="(.*?)"/.exec(preview)?.[1];
  // The preview keeps 2,048 characters from the start and 1,024 from the end, 3,072 in all. Of
  // 100,000 characters that leaves 96,928 out.
  const marker = `[… 96928 of 100000 characters elided. Read any range with read_tool_result(ref="${ref}", start, end). …]`;
  expect(preview).toBe(`${label.slice(0, 2048)}\n\n${marker}\n\n${label.slice(-1024)}`);
  // No end is given, so the page is 8,192 characters long and ends at 18,192. The numbered pieces
  // of the label would reveal a shift.
  const page = await run({ call: 'read_tool_result', args: { ref, start: 10_000 } });
  const content = label.slice(10_000, 18_192);
  expect(page).toBe(JSON.stringify({ ref, start: 10_000, end: 18_192, totalChars: 100_000, content }));
  // One file is stored, that of the large result. The page read from it is passed on without being
  // stored again.
  expect(readdirSync(join(view.userData, 'tool-results'))).toEqual([`${ref}.txt`]);
});

test('an unlocked tool takes its place in the lazy surface, outlives a restart, and goes with its task', async () => {
  // Names the tools offered in one request, in their order. The index counts all requests of the
  // test, and a turn of one call makes two.
  const offered = (chat: number) => view.provider.chats[chat]?.tools?.map((tool) => tool.function.name);
  const before = ['shell_command', 'enter_plan_mode', 'exit_plan_mode', 'ask_user_question'];
  const after = [
    'apply_patch',
    'view_image',
    'update_plan',
    'get_goal',
    'workspace_context',
    'web_search',
    'read_tool_result',
    'skill_open',
    'tool_search',
  ];
  await view.call(settings.set, { toolSurface: 'lazy' });
  // Only create_document is new here, since apply_patch already belongs to the lazy surface. That
  // is why a single unlock is stored.
  await run({ call: 'tool_search', args: { query: 'select:create_document, apply_patch' } });
  await view.restart();
  // Approving for the whole conversation stores a policy for this task, so the deletion below has
  // both a policy and an unlock to remove.
  await runAsked(shell('true'), 'allow', 'conversation');

  const unlocked = [...before, 'create_document', ...after];
  // Request 0 comes before the search. Request 1 belongs to the same turn and already offers the
  // unlocked tool, and request 2 is the first after the restart. The tool stands at a fixed place
  // in the middle and is not appended.
  expect([0, 1, 2].map(offered)).toEqual([[...before, ...after], unlocked, unlocked]);

  const unlocks = () => view.inBackEnd(({ db }) => db.getDb().prepare('SELECT * FROM conversation_tool_unlocks').all());
  expect([await policies(), await unlocks()]).toMatchObject([[{ conversationId: task }], [{}]]);
  await view.call(conversation.delete, task);
  expect([await policies(), await unlocks()]).toEqual([[], []]);
});
