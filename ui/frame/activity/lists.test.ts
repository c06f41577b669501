/*
 * Checks the functions that turn records into rows by calling them directly, without a page: the
 * activity tree, the attention list and the rows of the task graph. Each test feeds in small
 * records and compares ids, texts or depths, including their order.
 */
import { expect, test } from 'vitest';
import type { TurnOutcome } from '#bridge';
import type { WorkflowRunView } from '#ui/state';
import { taskAttention } from '../attention/items';
import { buildConversationTaskRows } from '../task-control/rows';
import { activityEntries, flatten } from './entries';
import { agentRun, taskNode, wakeup } from './fixtures/records';

test("a workflow's agents stand under it and nowhere else, and their tokens add up", () => {
  const agent = { agentType: 'explore', label: 'Scan', status: 'done', startedAt: 1, cached: false } as const;
  const agents = [
    { ...agent, id: 'a', tokensUsedEstimate: 1500 },
    { ...agent, id: 'b', tokensUsedEstimate: 20 },
  ];
  // The empty phase title makes the agents' subtitles fall back to `explore`. Agent `a` is also
  // among the agent runs below, yet must appear only under the workflow.
  const run: WorkflowRunView = {
    runId: 'w',
    name: 'Audit',
    status: 'errored',
    startedAt: 1,
    log: [],
    phases: [{ title: '', agents }],
  };
  const entries = activityEntries({
    workflowRuns: [run],
    agentRuns: [agentRun('a'), agentRun('c', { parentRunId: '0123456789', resultText: 'sixsix' })],
    wakeups: [wakeup('l', { status: 'cancelled' })],
    automations: [],
    hooks: [],
  });
  expect(flatten(entries).map((entry) => [entry.id, entry.subtitle, entry.status, entry.tokenEstimate])).toEqual([
    ['workflow:w', '2 agents', 'error', 1520],
    ['workflow-agent:w:a', 'explore', 'done', 1500],
    ['workflow-agent:w:b', 'explore', 'done', 20],
    ['agent:c', 'workflow 01234567', 'done', 2],
    ['loop:l', 'Look at the build', 'aborted', undefined],
  ]);
});

// The columns are the status, whether the outcome was saved, the ids already read and the expected
// details. Reading `turn:t` clears a saved completion but not an outcome that could not be saved,
// and a cancelled turn asks for nothing.
test.each<[TurnOutcome['status'], boolean, string[], string[]]>([
  ['completed', true, [], ['Unread completion']],
  ['completed', true, ['turn:t'], []],
  ['completed', false, ['turn:t'], ['Outcome could not be saved']],
  ['interrupted', true, [], ['interrupted']],
  ['cancelled', true, [], []],
])('a turn that is %s (saved: %s, read: %j) needs the attention %j', (status, persisted, readIds, details) => {
  const lastOutcome = { turnId: 't', status, persisted, completedAt: 1 };
  const state = { activeTurn: null, orphaned: false, hydrationError: null, followUps: [], observedAt: 1, revision: 1 };
  const items = taskAttention({
    approvals: [],
    turns: { task: { ...state, lastOutcome } },
    agents: [],
    wakeups: [],
    readIds,
  });
  expect(items.map(({ detail }) => detail)).toEqual(details);
});

test('forks follow all tasks at the top, also when their lineage is broken or a loop', () => {
  const fork = (id: string, parent: string, updatedAt: number) =>
    taskNode(id, { parentId: `conversation:${parent}`, updatedAt });
  // The input starts with the deepest fork, so the result cannot lean on its order. `orphan` names
  // a parent that is not in the list and `loop` names itself; both must come out at depth 0. The
  // forks of `root` follow it at depths 1 and 2, although they were updated later than `loop` and
  // `orphan`.
  const nodes = [
    fork('grandchild', 'child', 9),
    fork('child', 'root', 8),
    fork('orphan', 'gone', 2),
    taskNode('root'),
    fork('loop', 'loop', 3),
  ];
  expect(buildConversationTaskRows(nodes).map(({ node, depth }) => `${node.title} ${depth}`)).toEqual([
    'loop 0',
    'orphan 0',
    'root 0',
    'child 1',
    'grandchild 2',
  ]);
});
