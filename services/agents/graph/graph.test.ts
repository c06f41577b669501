/*
 * Runs the task graph against a real database: reading one task's tree, paging through all nodes,
 * and waiting for a change. The tests share one task fixture and build forks and runs around it.
 * Some calls go through the registered handlers, others straight to the functions, so both routes
 * are covered.
 */
import { getEventListeners } from 'node:events';
import { beforeEach, expect, test } from 'vitest';
import { tasks } from '#bridge';
import { createConversation, deleteConversation } from '#services/conversations';
import { getDb } from '#services/db';
import { enqueueAsyncEvent, notifyTaskChange } from '#services/turns';
import { useTask } from '../../turns/control/fixtures/task';
import { insertRun } from '../runs/store';
import { registerTasksHandlers } from '../tasks/handlers';
import { listTaskSnapshots } from './pages';
import { readTaskSnapshot } from './snapshot';
import { waitForTasks } from './wait';

const task = useTask();
beforeEach(registerTasksHandlers);

const fork = (forkedFromId: string) => createConversation('m', { forkedFromId }).id;
/**
 * The parents decide where the run hangs: a task, another run, or neither.
 */
const addRun = (id: string, parents: object) => insertRun({ id, agentType: 'a', label: id, startedAt: 1, ...parents });

test('a snapshot lists its tree breadth first, with owners and roots, also when the lineage loops', () => {
  const child = fork(task.id);
  const grandchild = fork(child);
  addRun('outer', { parentConvId: child });
  addRun('inner', { parentRunId: 'outer' });
  // A run that names itself as its parent, so the search for its owner has to end without one.
  addRun('stray', { parentRunId: 'stray' });
  const { turnId } = task.start();

  const { node, descendants } = readTaskSnapshot(task.id);
  expect(node).toMatchObject({ status: 'running', title: 'New conversation', metadata: { pinned: false } });
  // The task's own children come first, the fork before the turn because of the order of kinds,
  // then the next level, and last the run inside a run.
  expect(descendants.map(({ metadata }) => metadata.entityId)).toEqual([child, turnId, grandchild, 'outer', 'inner']);
  // The inner run names no task itself. Its owner comes from the outer run, and its root from that
  // owner's fork tree.
  expect(descendants.at(-1)).toMatchObject({ ownerConversationId: child, rootConversationId: task.id });
  expect(readTaskSnapshot(task.id, -5).childCount).toBe(0);
  expect(readTaskSnapshot('agent-run:stray')).toMatchObject({ node: { rootConversationId: null }, childCount: 0 });

  // Closes the circle: task, child, grandchild, and back to the task. Seen from the child, the
  // other two tasks, two runs and the turn make five, and the child is not counted again.
  getDb().prepare('UPDATE conversations SET forked_from_id = ? WHERE id = ?').run(grandchild, task.id);
  expect(readTaskSnapshot(child)).toMatchObject({ node: { rootConversationId: child }, childCount: 5 });
  expect(() => readTaskSnapshot('nobody')).toThrow('task not found: nobody');
});

test('pages resume between nodes of equal age, and every task that they list can be read', async () => {
  // The forks name a parent that does not exist, so each is its own root. With the task they make
  // 205.
  const ids = [task.id, ...Array.from({ length: 204 }, () => fork('deleted'))].sort();
  // With equal ages only the id decides the order, which is why the ids were sorted.
  getDb().exec('UPDATE conversations SET updated_at = 5');
  addRun('run', { parentConvId: ids[204] });
  enqueueAsyncEvent({ conversationId: task.id, kind: 'notice' });

  // The limit of 500 is cut to 200, which leaves five nodes for the second page.
  const first = listTaskSnapshots({ limit: 500 });
  const second = listTaskSnapshots({ cursor: first.nextCursor! });
  expect([...first.nodes, ...second.nodes].map(({ metadata }) => metadata.entityId)).toEqual(ids);
  expect([first.total, second.total, second.nextCursor]).toEqual([205, 5, null]);
  // The run is not a node of this page, yet the edge to it is listed, after those of the
  // conversations.
  expect(second.edges.at(-1)).toEqual({ from: `conversation:${ids[204]}`, to: 'agent-run:run', relation: 'run' });
  expect(readTaskSnapshot(ids[204]!).childCount).toBe(1);
  expect(() => listTaskSnapshots({ cursor: 'e30' })).toThrow('task-graph: invalid cursor');

  const own = await task.desktop.call(tasks.graph, { rootConversationId: task.id, includeKinds: ['conversation'] });
  expect(own.nodes.map(({ metadata }) => metadata.unreadCount)).toEqual([1]);
});

test('a wait ends at a change, a steer, an abort, its time-out or a failed read, and leaves no listener', async () => {
  const other = createConversation('m').id;
  const controller = new AbortController();
  const { signal } = controller;
  const wait = (timeoutMs = 300_000) => waitForTasks([{ taskId: task.id }, { taskId: other }], { timeoutMs, signal });
  const { cursor } = readTaskSnapshot(other);

  const renamed = wait();
  // Wakes the wait without altering either task, so the wait must go on until the archiving below.
  notifyTaskChange({ kind: 'turn', conversationId: task.id, entityId: 'changes nothing' });
  await task.desktop.call(tasks.updateMetadata, other, 'archive');
  expect(await renamed).toMatchObject({ reason: 'changed', changedTaskIds: [`conversation:${other}`] });
  // The cursor dates from before the archiving, so this wait finds a change that has already
  // happened.
  expect((await waitForTasks([{ taskId: other, afterCursor: cursor }])).reason).toBe('changed');

  task.start();
  const steered = wait();
  await task.steer('Stop waiting');
  expect((await steered).reason).toBe('changed');
  expect((await wait(0)).reason).toBe('timeout');
  expect(getEventListeners(signal, 'abort')).toEqual([]);

  // Has neither signal nor time-out, so the abort below leaves it waiting until the deleted task
  // is read again.
  const orphaned = waitForTasks([{ taskId: other }]);
  const cancelled = wait();
  controller.abort();
  expect((await cancelled).reason).toBe('cancelled');
  deleteConversation(other);
  notifyTaskChange({ kind: 'metadata', conversationId: other, entityId: other });
  await expect(orphaned).rejects.toThrow('task not found');
});
