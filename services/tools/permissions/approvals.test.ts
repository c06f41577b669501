/*
 * Checks how a tool call is decided: by a stored policy, by an answer from the page, or by a
 * denial when no window can ask. The usual course is to open a request without awaiting it, answer
 * it as the page would, and then await the outcome, because awaiting first would block for good.
 * Results are read back from the stored policies, the event log and the messages that the page
 * received. The last group covers the tool that asks for a permission ahead of its use.
 */
import { getEventListeners } from 'node:events';
import { beforeEach, describe, expect, test } from 'vitest';
import { type ApprovalRequest, type ApprovalScope, type Decision, mcp, tools } from '#bridge';
import type { ToolCallContext } from '#services/base';
import { createConversation } from '#services/conversations';
import { listEvents } from '#services/event-log';
import { getActiveWorkspace } from '#services/settings';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { createProject } from '../../conversations/projects/projects';
import { permissionsService } from './approvals';
import { registerPermissionsHandlers } from './handlers';
import { listPolicies, upsertPolicy } from './policies';
import { requestPermissionsTool } from './request-permissions';
import { descriptorNeedsApproval } from './rule';

/**
 * The exact counts of questions, policies and events below rely on every test starting with none.
 */
const desktop = useDatabase();
beforeEach(registerPermissionsHandlers);

/**
 * The tool's own name contains the separator as well, so cutting off the server must stop at the
 * first "__" and leave "push__force".
 */
const CALL: ApprovalRequest = {
  callId: 'call',
  toolId: 'git__push__force',
  name: 'git__push__force',
  serverId: 'git',
  providerKind: 'mcp',
  risks: ['write', 'network'],
  args: { remote: 'origin' },
  conversationId: 'task',
  workspacePath: '/project',
};

const approve = (differences: Partial<ApprovalRequest> = {}, signal?: AbortSignal) =>
  permissionsService.requestApprovalDetailed({ ...CALL, ...differences }, signal);
/**
 * Holds every question sent so far, answered ones and repeats included.
 */
const asked = () => desktop.received(tools.onApprovalRequired);
/**
 * Answers the question sent last, even when it is over, which lets a test send a late answer. It
 * needs at least one question.
 */
const answer = (decision: Decision, scope: ApprovalScope) =>
  desktop.ask(tools.respondToApproval, { callId: asked().at(-1)!.callId, decision, scope });
/**
 * Oldest first, so the entries line up with the order of the decisions.
 */
const audit = () => listEvents({ type: ['tool.call.approved', 'tool.call.denied'], order: 'asc' });

test('a tool needs approval for its flag or a gating risk, unless it asks by itself', () => {
  // Writing alone does not gate a call, while the network risk below does.
  expect(descriptorNeedsApproval({ risks: ['read', 'write'], requiresApproval: false })).toBe(false);
  expect(descriptorNeedsApproval({ risks: ['read'], requiresApproval: true })).toBe(true);
  expect(descriptorNeedsApproval({ risks: ['read', 'network'], requiresApproval: false })).toBe(true);
  // Its handler puts a question of its own, so an approval in front of it would ask twice.
  expect(descriptorNeedsApproval(requestPermissionsTool.descriptor)).toBe(false);
});

test.each([
  ['conversation', { scope: 'conversation', conversationId: 'task' }],
  ['workspace', { scope: 'workspace', workspacePath: '/project' }],
  ['always', { scope: 'global' }],
] as const)('an answer for "%s" is stored and decides the next call', async (scope, place) => {
  // Not awaited here, since it settles only once the answer below has come.
  const outcome = approve();
  await answer('deny', scope);

  const [policy] = listPolicies();
  // The source names the policy, which ties both decisions to the same stored entry.
  const source = `policy:${policy?.id}`;
  expect(policy).toMatchObject({ ...place, subjectKind: 'tool', subject: CALL.toolId });
  expect(await outcome).toEqual({ decision: 'deny', source, scope });
  // No scope this time, because a policy decided and nobody chose one.
  expect(await approve({ callId: 'next' })).toEqual({ decision: 'deny', source });
  expect(asked()).toEqual([CALL]);
  // The first call is logged as decided by the user, the second as decided by the system.
  expect(audit()).toMatchObject([
    { actorKind: 'user', severity: 'warning', toolCallId: 'call', workspacePath: '/project', payload: { source } },
    { actorKind: 'system', toolCallId: 'next', payload: { source, policyId: policy?.id } },
  ]);
});

test('an answer that names no task is not stored, and one that names no folder lands on the active one', async () => {
  // Without a conversation there is no place to store the answer, so it holds for this call alone
  // and the source stays "modal".
  const homeless = approve({ conversationId: undefined });
  await answer('allow', 'conversation');
  expect(await homeless).toMatchObject({ decision: 'allow', source: 'modal' });

  void approve({ workspacePath: undefined });
  await answer('allow', 'workspace');
  // The single entry also proves that the first answer stored nothing.
  expect(listPolicies()).toMatchObject([{ workspacePath: getActiveWorkspace() }]);
});

test.each<Partial<ApprovalRequest>>([{ dangerous: true }, { risks: ['sandboxBypass'] }])(
  'a call with %j asks whatever is stored',
  async (danger) => {
    // This policy would deny the call if it were consulted, so the "allow" below can only come
    // from the answer.
    upsertPolicy({ scope: 'global', subjectKind: 'tool', subject: CALL.toolId, decision: 'deny' });
    const outcome = approve(danger);
    expect(desktop.received(mcp.onConfirmationRequired)).toMatchObject([{ serverId: 'git', toolName: 'push__force' }]);
    // Such a call is confirmed through a channel of its own, which takes yes or no and no scope.
    // The outcome is therefore always "once".
    await desktop.call(mcp.approveToolCall, 'call', true);

    expect(await outcome).toEqual({ decision: 'allow', source: 'modal+sandbox-bypass', scope: 'once' });
    expect(audit()).toMatchObject([{ type: 'tool.call.approved', actorKind: 'user' }]);
  },
);

test('an open question is put again to every new page, also of a later window', async () => {
  const outcome = approve();
  // A second request with the same call id is rejected, and the first stays open.
  await expect(approve()).rejects.toThrow('Approval request is already pending');
  desktop.windows.main()?.emit('page-started');
  // Closing the window does not end the open question, but a new call made while there is no
  // window is denied at once.
  desktop.windows.main()?.close();
  expect(await approve({ callId: 'unheard' })).toEqual({ decision: 'deny', source: 'no-window' });
  desktop.windows.create({ bridge: true, width: 1, height: 1 }).emit('page-started');

  // Sent once at the start, once for the reloaded page and once for the new window. "unheard" was
  // never sent.
  expect(asked()).toEqual([CALL, CALL, CALL]);
  // "global" is how a policy stores the answer "always", but it is no valid answer. The refusal
  // leaves the question open, so the next answer still counts.
  expect(await answer('allow', 'global' as ApprovalScope)).toEqual({ success: false, error: 'Invalid scope: global' });
  await answer('allow', 'once');
  expect((await outcome).decision).toBe('allow');
});

test.each([
  ['answer', 'allow'],
  ['abort', 'deny'],
  ['quit', 'deny'],
] as const)('a question ends once when the %s comes first', async (first, decision) => {
  const stop = new AbortController();
  const outcome = approve({}, stop.signal);
  const endings = {
    answer: () => permissionsService.respond({ callId: 'call', decision: 'allow', scope: 'once' }),
    abort: () => stop.abort(),
    quit: permissionsService.cancelAllPending,
  };
  // The chosen ending comes first. Then all three run, that one a second time, and none may change
  // the result.
  endings[first]();
  // The listener must be gone however the question ended, or a long-lived signal would collect one
  // for every call.
  expect(getEventListeners(stop.signal, 'abort')).toEqual([]);
  for (const end of Object.values(endings)) end();
  // A new page must not be shown a question that is over.
  desktop.windows.main()?.emit('page-started');

  expect(await outcome).toMatchObject({ decision, source: 'modal' });
  expect(await answer('allow', 'always')).toEqual({ success: false, error: 'This approval is no longer pending.' });
  // The loop has aborted the signal in every row by now, so a new request fails with the abort
  // reason before it asks.
  await expect(approve({}, stop.signal)).rejects.toBe(stop.signal.reason);
  expect(desktop.received(tools.onApprovalResolved)).toEqual([{ callId: 'call' }]);
  // One question, one log entry and no policy, although the late answer said "always".
  expect([asked().length, audit().length, listPolicies().length]).toEqual([1, 1, 0]);
});

describe('request_permissions', () => {
  const requestScope = (scope: string, context: ToolCallContext = {}, reason = 'to go on') =>
    requestPermissionsTool.handler({ scope, reason }, context);
  // Leaves out policies for single tools, since this tool grants risks.
  const grants = () => listPolicies().filter(({ subjectKind }) => subjectKind === 'risk');

  test.each(['once', 'conversation', 'workspace', 'always'] as const)('grants as far as "%s" says', async (scope) => {
    const workspacePath = tempFolder();
    // The call runs in "/tree", a worktree of this project. A grant for the workspace must land on
    // the project's folder and not on the worktree.
    const projectId = createProject({ name: 'Weir', path: workspacePath }).id;
    const conversationId = createConversation('m', { kind: 'worktree', worktreePath: '/tree', projectId }).id;
    const result = requestScope('destructive_fs', { conversationId, workspacePath: '/tree' });
    await answer('allow', scope);

    expect(await result).toBe('Approved (scope=destructive_fs)');
    const place = { conversation: { conversationId }, workspace: { workspacePath }, always: { scope: 'global' } };
    // "destructive_fs" covers two risks and stores a policy for each, while "once" stores none.
    expect(grants()).toMatchObject(
      scope === 'once' ? [] : ['destructive', 'write'].map((subject) => ({ subject, ...place[scope] })),
    );
  });

  test('a small grant neither answers a larger request nor spreads', async () => {
    const context = { conversationId: 'task' };
    const small = requestScope('write_path', context);
    await answer('allow', 'always');
    await small;
    // Nobody answers here: the stored "write" grant already covers this scope, so awaiting at once
    // does not block.
    expect(await requestScope('write_workspace', context)).toBe('Approved (scope=write_workspace)');

    // "shell" needs more than the "write" grant gives, so the question is put.
    const larger = requestScope('shell', context);
    await answer('deny', 'once');
    expect(await larger).toBe('Denied (scope=shell)');
    expect(asked().map(({ args }) => args.scope)).toEqual(['write_path', 'shell']);
    // Still the one grant: neither the approval without a question nor the denial for once has
    // added a policy.
    expect(grants()).toMatchObject([{ scope: 'global', subject: 'write' }]);
  });

  test('Stop ends the question, so a late answer grants nothing', async () => {
    const stop = new AbortController();
    const result = requestScope('shell', { signal: stop.signal });
    stop.abort();
    // The question is still the last one sent, so this answer reaches a call that is already over.
    await answer('allow', 'always');

    // The abort gives the ordinary text of a denial and does not throw.
    expect(await result).toBe('Denied (scope=shell)');
    expect(listPolicies()).toEqual([]);
  });

  test('an unknown scope and a blank reason are refused', async () => {
    // Plain objects inherit a property named "constructor", so a bare lookup in a table of scopes
    // would take it for a known one.
    await expect(requestScope('constructor')).rejects.toThrow('scope must be one of shell, network, write_workspace');
    await expect(requestScope('shell', {}, ' ')).rejects.toThrow('"reason" is required');
  });
});
