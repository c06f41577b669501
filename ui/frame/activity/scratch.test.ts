/*
 * Drives the frame through one long scenario: a task whose turn stalls, prepared answers for the
 * runs, wakeups and task graph, and then a terminal that is toggled with Control+j and flooded
 * with output. It contains no assertions, so only a wait that runs out or a call that throws can
 * fail it. The one thing it measures goes to a file, in milliseconds.
 */
import { test } from 'vitest';
import { chat, hooks, loops, settings, tasks, workflows } from '#bridge';
import { useFrameView } from '../app/fixtures/frame-view';
import { agentRun, taskNode, wakeup } from './fixtures/records';

const { view, button, newTask, open, startTurn } = useFrameView();
test('look', async () => {
  const task = await newTask('Retry failed webhook deliveries');
  const done = await newTask('Audit currency rounding');
  view.provider.script('ok', ['Working on it now', { stall: true }]);
  await view.ask(chat.send, { conversationId: done, content: 'Go', model: view.provider.model });
  // All times hang on this single `now`: the running run is 70 seconds old and the wakeup falls
  // due 90 seconds ahead.
  const L = 'x'.repeat(200),
    now = Date.now();
  view.answer(tasks.list, () => [
    agentRun('Search the ledger', { status: 'running', startedAt: now - 70000, finishedAt: null }),
    agentRun(L, { status: 'error', error: L }),
    agentRun('Summarise', { resultText: 'a'.repeat(6000) }),
  ]);
  view.answer(loops.list, () => [
    wakeup('Check the deploy', { status: 'pending', createdAt: now - 5000, fireAt: now + 90000, firedAt: null }),
  ]);
  const nodes = [
    taskNode(task, {
      title: 'Retry failed webhook deliveries',
      status: 'running',
      metadata: { entityId: task, unreadCount: 2 },
    }),
    taskNode(L),
    taskNode('A fork', { parentId: `conversation:${task}` }),
  ];
  view.answer(tasks.graph, () => ({ nodes, edges: [], nextCursor: null, total: 3 }));
  view.answer(tasks.previewDelete, (taskId) => ({
    taskId,
    previewToken: 't',
    expiresAt: 0,
    conversationIds: [task],
    agentRunIds: [],
    identityIds: [],
    turnIds: ['a'],
    activeNodeIds: ['a'],
  }));
  await open(task);
  await startTurn(task);
  const p = view.page;
  await p.keyboard.press('Control+j');
  await p.getByText('Running', { exact: true }).waitFor();
  await p.keyboard.type('ls --color / ; echo hi\n');

  await p.keyboard.type('yes\n'); await p.waitForTimeout(12000);
  // The clock starts before the key is sent and stops when a prompt can be seen, so the number
  // covers the interrupt and the drawing of the remaining output.
  const t0=Date.now(); await p.keyboard.press('Control+c');
  await p.locator('.xterm-rows').getByText(/root@/).waitFor({timeout:60000});
  (await import('node:fs')).writeFileSync('/tmp/activity/flood', String(Date.now()-t0));
  await p.keyboard.type('yes\n'); await p.waitForTimeout(2000);
  await p.keyboard.press('Control+j'); await p.waitForTimeout(2000);
},120000);
