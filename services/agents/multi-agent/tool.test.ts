/*
 * Drives `multi_agent_run` through its handler with a scripted provider. The cases go from refused
 * arguments and replies that look like tool calls to timeouts, a revoked identity and a deleted
 * conversation. Stalled replies keep roles running until the test itself ends them, and the later
 * tests then look at what was stored: runs, identities, events and tool calls.
 */
import { expect, test, vi } from 'vitest';
import { agents, type Fields } from '#bridge';
import { deleteConversation } from '#services/conversations';
import { getDb } from '#services/db';
import { listEvents } from '#services/event-log';
import { patchSettings } from '#services/settings';
import { useProvider } from '#tests/provider';
import { useTask } from '../../turns/control/fixtures/task';
import { registerAgentsHandlers } from '../identities/handlers';
import { listIdentitiesByScope } from '../identities/store';
import { abortTaskWork, listLiveWork } from '../live-work';
import { listRuns } from '../runs/store';
import { multiAgentRunTool } from './tool';
import { detectSubAgentToolUseAttempt } from './tool-attempt';

const task = useTask();
const provider = useProvider();

/**
 * An empty context is valid, and `more` can override any of the fields.
 */
const role = (prompt: string, more?: Fields) => ({ role: 'reader', prompt, context: '', ...more });

async function run(...tasks: Fields[]) {
  const context = { conversationId: task.id, model: provider.model, callId: 'call' };
  const answer = await multiAgentRunTool.handler({ tasks }, context);
  return JSON.parse(typeof answer === 'string' ? answer : answer.result);
}

// The rows stand just past a limit: no task, 6 against 5, a prompt of one blank, and 32,769 bytes
// against 32,768. The third also shows that the message names the faulty task by its index.
test.each<[Fields[], string]>([
  [[], '"tasks" must be a non-empty array.'],
  [Array(6).fill(role('a')), 'too many tasks (6). Limit is 5.'],
  [[role('a'), role(' ')], 'tasks[1].prompt must be a non-empty string.'],
  [[role('a', { context: 'x'.repeat(32_769) })], 'tasks[0].context exceeds the 32768-byte cap.'],
])('a call is refused before any role starts: %#', async (tasks, message) => {
  await expect(run(...tasks)).rejects.toThrow(`multi_agent_run: ${message}`);
  // In the third row the first task is valid, yet it has not run: all tasks are checked before one
  // starts.
  expect(listRuns()).toEqual([]);
});

// Markup counts in any letter case and after up to three blanks. In the row with four backticks
// the inner fence of three is too short to close the block, so the marker stays quoted. Among JSON
// replies only a key at the top level counts, hence false for the nested 'function'.
test.each([
  ['<tool_call>{"name": "ls"}</tool_call>', true],
  ['Let me look.\n <INVOKE name="ls">', true],
  ['```\ncode\n```\n<function_calls>', true],
  ['```json\n{"tool_calls": []}\n```', true],
  ['{"function": {"name": "ls"}}', true],
  ['The config has {"function": 1} and an <invoke> element.', false],
  ['It sends:\n````xml\n```\n<tool_call>\n````', false],
  ['{"tool": {"function": "ls"}}', false],
  ['<invoked> is no marker', false],
])('%j as an attempt to call a tool: %s', (reply, expected) => {
  expect(detectSubAgentToolUseAttempt(reply)).toBe(expected);
});

test('a role that is timed out says so', async () => {
  // The reply never comes, so only the limit of 5 ms can end the role.
  provider.otherwise({ stall: true });
  const answer = await multiAgentRunTool.handler({ tasks: [role('Slow')], timeoutMs: 5 }, { model: provider.model });
  expect(answer).toEqual({ status: 'error', result: expect.stringContaining('"error": "timed out after 5 ms"') });
});

test('revoking the identity cancels the roles that still run, and the others are charged', async () => {
  registerAgentsHandlers();
  patchSettings({ orchestrationEnabled: true });
  provider.when('Quick', '12345678');
  provider.when('Eager', '<tool_call>');
  provider.when('Slow', { stall: true });
  // Not awaited yet, because the envelope cannot be complete while 'Slow' stalls.
  const envelope = run(role('Slow'), role('Quick'), role('Eager'));
  // One piece of live work left means that 'Quick' and 'Eager' have settled, so the revocation can
  // abort only 'Slow'.
  await expect.poll(listLiveWork).toHaveLength(1);
  const [identity] = listIdentitiesByScope('conversation', task.id);
  expect(await task.desktop.call(agents.revoke, identity!.id)).toEqual({ revoked: true, abortedRuns: 1 });

  // Results stand in the order of the tasks, although the first one settled last.
  expect((await envelope).results).toMatchObject([
    { output: null, error: 'cancelled' },
    { output: '12345678', tokensUsedEstimate: 2 },
    { output: null, error: expect.stringContaining('attempted a tool call') },
  ]);
  // Only 'Quick' brings an estimate, so the charge is 0 + 2 + 0 = 2. It is booked after the
  // revocation, which spending does not look at.
  expect(await task.desktop.call(agents.list, task.id)).toMatchObject([
    { label: 'multi_agent_run (3 sub-agents)', status: 'revoked', tokensSpent: 2 },
  ]);
  expect(await task.desktop.ask(agents.revoke, 'other')).toEqual({ success: false, error: 'unknown identity: other' });
  // The array has to match in length too, so the failed revocation of 'other' has left no event.
  expect(listEvents({ order: 'asc' }).filter(({ type }) => type === 'security.decision')).toMatchObject([
    { entityId: identity!.id, payload: { action: 'created', agentType: 'multi_agent_run' } },
    { entityId: identity!.id, payload: { action: 'revoked', abortedRuns: 1 } },
  ]);
  patchSettings({ orchestrationEnabled: false });
  // The identity is still stored; the list is empty because the setting is off.
  expect(await task.desktop.call(agents.list, task.id)).toEqual([]);
});

test('roles that outlive their deleted task leave nothing behind', async () => {
  const logged = vi.spyOn(console, 'error');
  provider.otherwise({ stall: true });
  task.start();
  // Steering ends the wait early, so the next call returns with a pending run while its role goes
  // on.
  await task.steer('Never mind');
  expect(await run(role('Slow'))).toMatchObject({ pendingAgentRunIds: [listRuns()[0]?.id] });
  // Deleted before the abort, so the role settles at a time when its conversation is already gone.
  deleteConversation(task.id);
  abortTaskWork(task.id);

  await expect.poll(listRuns).toMatchObject([{ status: 'aborted' }]);
  const count = (table: string) => getDb().prepare(`SELECT count(*) FROM ${table}`).pluck().get();
  // Errors while settling are caught and logged rather than thrown, so the silent console shows
  // that nothing failed along the way.
  expect([count('tool_calls'), count('async_events'), logged.mock.calls]).toEqual([0, 0, []]);
});
