/*
 * Drives the sidebar in a page and checks its attention list, activity tree and task graph, with
 * answers of the back end replaced where a test needs it. The helpers at the top find regions and
 * serve lists of records. Tests change those records in place, so that the next read shows the new
 * state. Some tests hold an answer back and release it after a later action, to show that late
 * data does no harm.
 */
import { expect, test } from 'vitest';
import {
  type AgentRun,
  type AgentRunEvent,
  chat,
  conversation,
  hooks,
  type LoopWakeup,
  loops,
  type TaskGraphNode,
  tasks,
  turn,
} from '#bridge';
import { hold } from '#tests/view';
import { useFrameView } from '../app/fixtures/frame-view';
import { agentRun, taskNode, wakeup } from './fixtures/records';

const { view, button, newTask, open, startTurn, askApproval, toasts, rest } = useFrameView();

const region = (name: string) => view.page.getByRole('region', { name, exact: true, includeHidden: true });
/**
 * The pattern wants a digit after the name, as in `Activity 0 live`, because the count belongs to
 * the header's button.
 */
const expand = (name: string) => view.page.getByRole('button', { name: new RegExp(`^${name} \\d`) }).click();
const attentionItems = () => region('Task attention').locator('li');
const activityRow = (title: string) => region('Activity').getByRole('listitem').filter({ hasText: title });
/**
 * The event is empty: these tests need only its arrival, not its contents.
 */
const notify = () => view.push(tasks.onNotify, {} as AgentRunEvent);

/** Answers as the back end's lists do. `rows` are ordered by time, the oldest first. */
function serveWakeups(rows: LoopWakeup[]): void {
  view.answer(loops.list, ({ status, newestFirst, limit } = {}) => {
    // `status` may be one value or a list; wrapping and flattening treats both alike.
    const found = rows.filter((row) => !status || [status].flat().includes(row.status));
    // `filter` has made a new array, so reversing in place leaves `rows` in order. Without a
    // limit, `slice` returns everything.
    return (newestFirst ? found.reverse() : found).slice(0, limit);
  });
}

function serveRuns(rows: AgentRun[], delay?: () => Promise<unknown> | undefined): void {
  view.answer(tasks.list, async ({ status, limit } = {}) => {
    // The copy is taken before the delay, so a held answer shows the runs as they were when asked.
    // Without it, a status changed in the meantime would leak into the late answer, and the test
    // of late answers would prove nothing.
    const found = structuredClone(
      rows
        .filter((row) => !status || row.status === status)
        .reverse()
        .slice(0, limit),
    );
    await delay?.();
    return found;
  });
}

/**
 * `nodes` is handed over as it is, so a test that adds or removes a node changes the following
 * answers too.
 */
function serveGraph(nodes: TaskGraphNode[]): void {
  view.answer(tasks.graph, () => ({ nodes, edges: [], nextCursor: null, total: nodes.length }));
}

test('attention lists decisions, failures and completions in this order, and a visit reads a completion', async () => {
  const [failed, completed, asking] = [await newTask('Broken'), await newTask('Finished'), await newTask('Asking')];
  // The answers are used up in order: the first task asked gets the 400 and the second gets
  // `Done`. The loop below has to ask one after the other for that.
  view.provider.script({ status: 400 }, 'Done');
  for (const conversationId of [failed, completed]) {
    await view.ask(chat.send, { conversationId, content: 'Go', model: view.provider.model });
  }
  const pending = wakeup('Check the deploy', { status: 'pending', firedAt: null });
  // Forty older wake-ups stand before the two that matter, so a limited read that began with the
  // oldest could miss both.
  const old = Array.from({ length: 40 }, (_, number) => wakeup(`Old ${number}`));
  serveWakeups([...old, wakeup('Nightly', { status: 'error', error: 'No model' }), pending]);
  // Changes the served record, so the next read finds it cancelled, which the tree shows as
  // `aborted`.
  view.answer(loops.cancel, () => {
    pending.status = 'cancelled';
    return { cancelled: true };
  });
  await open();
  await expand('Needs attention');
  await expand('Activity');
  await askApproval('call', { conversationId: asking });
  await expect
    .poll(() => attentionItems().allTextContents())
    .toEqual([
      'github__create_issueAsking · Waiting for your decision',
      'Task needs reviewBroken · failed',
      'NightlyBackground work · No model',
      'Task completedFinished · Unread completion',
    ]);
  await rest();
  await button('Deny').click();

  await activityRow('Check the deploy').hover();
  await button('Stop Check the deploy').click();
  await activityRow('Check the deploy').getByText('aborted').waitFor();

  await button('Unread').click();
  // The first visit fails, which must show the error and leave the completion unread. The second
  // click succeeds and empties the unread view.
  view.refuseNext(conversation.getMessages, 'The disk failed');
  await attentionItems().click();
  await region('Task attention').getByText('The disk failed').waitFor();
  await attentionItems().click();
  await view.page.getByText('Nothing in this view.').waitFor();

  // After opening again, the failure is still listed, while the completion stays read.
  await open();
  await expand('Needs attention');
  await attentionItems().getByText('Task needs review').waitFor();
  expect(await attentionItems().getByText('Task completed').count()).toBe(0);
});

test('a list that cannot be read offers a retry', async () => {
  await open();
  await expand('Needs attention');
  await expand('Activity');
  await view.page.getByText('No live activity yet.').waitFor();
  // The returned function takes the failing answer away again.
  const repair = view.answer(hooks.list, () => Promise.reject(new Error('The hooks are locked')));
  await view.inPage(({ useActivityStore }) => useActivityStore.getState().refresh());
  await region('Task attention').getByText('The hooks are locked').waitFor();
  repair();
  await button('Retry activity').click();
  // A further refresh is awaited, so the check for no alert and no toast looks at a settled state.
  await view.inPage(({ useActivityStore }) => useActivityStore.getState().refresh());
  expect([await region('Task attention').getByRole('alert').count(), await toasts()]).toEqual([0, []]);
});

test('an old run that still runs can be watched and stopped, and a late answer does not revive it', async () => {
  const run = agentRun('Long search', { status: 'running', finishedAt: null });
  const late = hold();
  let delayed = false;
  // Thirty newer runs push the old one out of a newest-first list of up to 30. A query for the
  // status `running` still finds it.
  const later = Array.from({ length: 30 }, (_, number) => agentRun(`Later ${number}`));
  serveRuns([run, ...later], () => (delayed ? late.wait : undefined));
  view.answer(tasks.stop, () => {
    run.status = 'aborted';
    return { stopped: true, wasLive: false } as const;
  });
  await open();
  await expand('Activity');
  await activityRow('Long search').hover();
  await button('Pin Long search').click();
  // A click in the tray unpins, which brings the row back into the tree, where it is stopped later
  // on.
  await region('Watching').getByText('agent · running').click();

  delayed = true;
  const asked = view.sent(tasks.list).length;
  await notify();
  // Waits until at least two more list requests are under way. Their answers already hold the run
  // as `running`, and only then does the delay end for newer requests.
  await expect.poll(() => view.sent(tasks.list).length).toBeGreaterThanOrEqual(asked + 2);
  delayed = false;
  await activityRow('Long search').hover();
  await button('Stop Long search').click();
  await view.page.getByText('0 live').waitFor();
  // The outdated answers arrive after the stop. A wrong revival cannot be awaited, so the test
  // gives it 200 ms to show up before it looks at the count again.
  late.release();
  await view.page.waitForTimeout(200);
  expect(await view.page.getByText('0 live').count()).toBe(1);
});

test('a wake-up that fired meanwhile was not cancelled, and the events reach a collapsed sidebar', async () => {
  await open();
  await button('Collapse sidebar').click();
  // These lists are replaced after the sidebar has collapsed, so the ids expected below can only
  // come from reads made in that state.
  serveWakeups([wakeup('Too late')]);
  serveRuns([agentRun('Unseen')]);
  view.answer(loops.cancel, () => ({ cancelled: false }));
  expect(await view.inPage(({ useActivityStore }) => useActivityStore.getState().cancelWakeup('Too late'))).toBe(false);
  await notify();
  const ids = () =>
    view.inPage(({ useActivityStore }) => {
      const { wakeups, agentRuns } = useActivityStore.getState();
      return [...wakeups, ...agentRuns].map(({ id }) => id);
    });
  await expect.poll(ids).toEqual(['Too late', 'Unseen']);
});

test('the task graph steers and interrupts a running turn, and keeps its selection through a burst of events', async () => {
  const task = await newTask();
  const nodes = [taskNode(task, { title: 'Working' })];
  serveGraph(nodes);
  // The stall keeps the turn running, so there is something to steer and to interrupt.
  view.provider.script(['Working', { stall: true }]);
  await startTurn(task);
  await open();
  await expand('Activity');
  // The spaces around the word are there on purpose: the message sent below must be trimmed to
  // `faster`.
  await view.page.getByLabel('Steering message').fill(' faster ');

  // The new node goes first and is more recent, so a selection that followed the top row would
  // move to it. The steering message must still go to `task`.
  nodes.unshift(taskNode('Newer', { updatedAt: 2 }));
  for (let event = 0; event < 10; event++) await notify();
  await region('Task graph').getByText('Newer').waitFor();
  // Ten events may lead to no more than three graph requests in all, counting the first one, so a
  // burst has to be merged.
  expect(view.sent(tasks.graph).length).toBeLessThanOrEqual(3);
  expect(view.sent(tasks.graph)[0]).toEqual([{ includeKinds: ['conversation'], limit: 200 }]);

  await view.page.getByLabel('Steering message').press('Enter');
  await expect.poll(toasts).toEqual(['Steering delivered to the active turn']);
  expect(view.sent(turn.steer)).toMatchObject([[{ conversationId: task, input: [{ text: 'faster' }] }]]);
  await button('Interrupt').click();
  await button('Interrupt').waitFor({ state: 'detached' });
});

test('a task is deleted only from its own preview, and then leaves the window', async () => {
  const task = await newTask('Doomed');
  const nodes = [taskNode(task, { title: 'Doomed' }), taskNode('Other')];
  // The sentence expected later takes its numbers from the lengths of these lists: one
  // conversation, no runs, no identities and two turns.
  const preview = {
    ...{ taskId: `conversation:${task}`, previewToken: 'token', expiresAt: 0, conversationIds: [task] },
    ...{ agentRunIds: [], identityIds: [], turnIds: ['a', 'b'], activeNodeIds: [] },
  };
  serveGraph(nodes);
  const late = hold();
  view.answer(tasks.previewDelete, () => late.wait.then(() => preview));
  // Removes the conversation as well as the graph node. `shift` relies on the doomed task being
  // first in `nodes`.
  view.answer(tasks.deleteGraphTask, async () => {
    await view.call(conversation.delete, task);
    nodes.shift();
    return { deleted: true as const, ...preview };
  });
  await open(task);
  await expand('Activity');
  await button('Preview permanent deletion').click();
  // Another task is selected while the preview is still held. When the preview arrives, it must
  // not offer a deletion for that one.
  await region('Task graph').getByText('Other').click();
  late.release();
  await expect.poll(() => button('Wait 30s').isEnabled()).toBe(true);
  expect(await button('Delete permanently').count()).toBe(0);

  await region('Task graph').getByText('Doomed').click();
  // The second click of a double click must not land on the deletion that the preview brings up,
  // so nothing may have been sent yet.
  await button('Preview permanent deletion').dblclick({ delay: 50 });
  await view.page.getByText('1 conversation(s), 0 run(s), 0 identity(s), 2 turn(s). This cannot be undone.').waitFor();
  expect(view.sent(tasks.deleteGraphTask)).toEqual([]);
  await button('Delete permanently').click();
  await expect.poll(() => view.page.getByText('Doomed').count()).toBe(0);
  expect(view.sent(tasks.deleteGraphTask)).toEqual([[`conversation:${task}`, 'token']]);
  expect(await view.inPage(({ useChatStore }) => useChatStore.getState().activeConversationId)).toBeNull();
});

test('attention asks once for each of the 200 most recent tasks, however often the list changes', async () => {
  await view.inBackEnd(({ conversations }) => {
    for (let number = 0; number < 230; number++) conversations.createConversation('model');
  });
  await open();
  // With the first request held, the task list reloads while the asking is still going on. The
  // total must nevertheless stop at 200 of the 230 tasks.
  const first = view.holdNext(turn.getState);
  await expand('Needs attention');
  await first.arrived;
  const reloadTasks = () => view.inPage(({ useChatStore }) => useChatStore.getState().loadConversations());
  await reloadTasks();
  first.release();
  await expect.poll(() => view.sent(turn.getState).length, { timeout: 15_000 }).toBe(200);

  const added = await newTask();
  await reloadTasks();
  // Leaves time for surplus requests to appear; past the first 200, only the added task may have
  // been asked about.
  await view.page.waitForTimeout(300);
  expect(view.sent(turn.getState).slice(200)).toEqual([[added]]);
});
