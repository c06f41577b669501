/*
 * Runs the panels for background work, agents, loops and after-action reports against a back end
 * with a scripted model. States that are slow or hard to reach are made directly: rows are written
 * with SQL, the page's clock is set, and single calls are refused, held or answered late. The
 * tests then check both what the panel shows and which calls were sent, since several of them are
 * about an answer that comes at the wrong moment.
 */
import { expect, test } from 'vitest';
import { afterAction, agents, chat, loops, permissions, settings, tasks } from '#bridge';
import { hold } from '#tests/view';
import { usePanelView } from './fixtures/panel-view';

const { view, open, show, select, newTask, panel, button, toasts } = usePanelView();

/**
 * Returns the promise of the whole turn. A test may await it at once, or keep it while it acts on
 * the turn that is still running.
 */
const ask = (conversationId: string) =>
  view.call(chat.send, { conversationId, content: 'Go', model: view.provider.model });
const rows = (section: string) => panel().getByRole('region', { name: section }).getByRole('listitem');
/**
 * Changes the database behind the interface's back, so the page learns of it only when it next
 * asks.
 */
const runSql = (sql: string) => view.inBackEnd(({ db }, sql) => void db.getDb().exec(sql), sql);

test('a run stays listed behind 40 later ones and can be stopped, and its identity revoked', async () => {
  await view.call(settings.set, { orchestrationEnabled: true });
  await view.call(permissions.setGlobalPolicy, 'multi_agent_run', 'allow');
  const [working, watching] = [await newTask(), await newTask()];
  const args = { tasks: [{ role: 'reader', prompt: 'Read', context: 'Text' }], timeoutMs: 300_000 };
  // The answers are used in order: the first turn calls the tool, the agent it starts says
  // `Reading` and then stalls, and the last text ends the turn after the stop.
  view.provider.script({ call: 'multi_agent_run', args }, ['Reading', { stall: true }], 'Stopped.');
  // The background panel is opened on the other task, so the run has to be listed whichever task
  // started it.
  await open(watching, 'background');
  await panel().getByText('All clear').waitFor();
  await view.page.getByRole('button', { name: 'Collapse sidebar' }).first().click();
  // Not awaited here: the agent stalls, so the turn can end only after Stop has been clicked
  // further down.
  const turn = ask(working);
  await rows('Agents').first().waitFor();

  // The rows start a minute in the future and so are all later than the live run. A list cut to
  // the newest 40 would lose that run.
  const later = Array.from({ length: 40 }, (_, n) => `('later-${n}', 'explore', '', 'done', ${Date.now() + 60_000})`);
  await runSql(`INSERT INTO agent_runs (id, agent_type, label, status, started_at) VALUES ${later.join()}`);
  await button('Refresh').click();
  await button('Refresh').waitFor();
  await panel().getByText('1 live').waitFor();
  await button('Stop').click();
  await panel().getByText('All clear').waitFor();
  await turn;
  await expect.poll(toasts).toContain('Agent stop requested');
  // The panel saying so is not enough; the back end must have no running task left either.
  expect(await view.call(tasks.list, { status: 'running' })).toEqual([]);

  await select(working);
  await show('agents');
  await button('Revoke / kill').click();
  await view.page.getByRole('button', { name: 'Cancel', exact: true }).click();
  // Cancelling the question must send nothing. Only the OK below may revoke the identity.
  expect(view.sent(agents.revoke)).toEqual([]);
  await button('Revoke / kill').click();
  await view.page.getByRole('button', { name: 'OK', exact: true }).click();
  await panel().getByText('revoked', { exact: true }).waitFor();
});

test('hidden calls of the history are left out, and a wake-up that has fired is not called cancelled', async () => {
  const task = await newTask();
  // Both calls are in the history, but only `get_goal` may be listed; `mark_chapter` is the hidden
  // one.
  view.provider.script([{ call: 'mark_chapter', args: { title: 'One' } }, { call: 'get_goal' }], 'Done.');
  await ask(task);
  await view.call(settings.set, { loopsEnabled: true });
  for (const reason of ['Fired', 'Waiting']) {
    await view.call(loops.schedule, { conversationId: task, delaySeconds: 3600, prompt: 'Look', reason });
  }
  await open(task, 'background');
  await panel().getByText('2 live').waitFor();
  await expect.poll(() => rows('Tool calls').allTextContents()).toEqual([expect.stringContaining('get_goal')]);
  await rows('Tool calls').getByRole('button').click();
  await panel().getByRole('heading', { name: 'Result' }).waitFor();

  const cancel = (reason: string) => rows('Wakeups').filter({ hasText: reason }).getByRole('button').click();
  // The cancel request is held on its way while the wake-up is set to fired. Once released, it
  // comes too late, as when the time runs out just as the button is clicked.
  const held = view.holdNext(loops.cancel);
  await cancel('Fired');
  await held.arrived;
  await runSql("UPDATE loop_wakeups SET status = 'fired' WHERE reason = 'Fired'");
  held.release();
  await expect.poll(toasts).toEqual(['Could not cancel wakeup']);
  await cancel('Waiting');
  await panel().getByText('0 live').waitFor();
  // The newest notice comes first, so the failure from before now stands second.
  await expect.poll(toasts).toEqual(['Wakeup cancelled', 'Could not cancel wakeup']);
});

test('a loop shows its progress, keeps a task that could not be added, and stays deleted', async () => {
  const dueAt = Date.now() + 3_600_000;
  // The numbers give the line checked below: iteration 3 of 20, and 60,000 of 500,000 tokens,
  // which is 12%.
  await runSql(`
    INSERT INTO loops (id, conversation_id, mode, status, iteration, max_iterations, tokens_used, token_budget,
      next_fire_at, created_at, updated_at)
    VALUES ('loop', '${await newTask()}', 'self_paced', 'running', 3, 20, 60000, 500000, ${dueAt}, 1, 1)`);
  await open();
  // Fixing the page's clock 45 seconds before the loop is due makes the countdown exact, however
  // long the test takes. At the due time itself the text changes to `due`.
  await view.page.clock.setFixedTime(dueAt - 45_000);
  await show('loop');
  await panel().getByText('iter 3/20 · budget 12% · next 45s').waitFor();
  await view.page.clock.setFixedTime(dueAt);
  await panel().getByText('next due').waitFor();
  await button('Pause').click();
  await button('Resume').waitFor();

  await button('Backlog').click();
  const field = panel().getByPlaceholder('Add a task…');
  // The first attempt fails, and the text must stay in the field: Add is then clicked without
  // typing it again. Only the success empties the field.
  view.refuseNext(loops.enqueue, 'The disk is full');
  await field.fill('Tidy up');
  await field.press('Enter');
  await expect.poll(toasts).toEqual(['Enqueue failed: The disk is full']);
  await button('Add').click();
  await panel().getByRole('listitem').getByText('Tidy up').waitFor();
  expect(await field.inputValue()).toBe('');
  await button('Remove task').click();
  await panel().getByText('Backlog empty.').waitFor();

  // This list still contains the loop. It is fetched before the deletion and handed out after it,
  // to stand for a refresh that was overtaken.
  const [listed, late] = [await view.call(loops.listLoops), hold()];
  view.answer(loops.listLoops, () => late.wait.then(() => listed));
  // Started before Delete is clicked and awaited only after the late answer is released. The old
  // list must not bring the deleted loop back.
  const reload = view.inPage(({ useLoopsStore }) => useLoopsStore.getState().refresh());
  await button('Delete').click();
  await panel().getByText('No loops yet.').waitFor();
  late.release();
  await reload;
  expect(await view.inPage(({ useLoopsStore }) => useLoopsStore.getState().loops)).toEqual([]);
});

test('a switch of the task asks for one report, and a failure takes the place of the report', async () => {
  const [first, second] = [await newTask('First'), await newTask('Second')];
  view.provider.script({ call: 'get_goal' }, 'All is well.');
  await ask(first);
  await open(first, 'afterAction');
  await select(second);
  await show('afterAction');
  await panel().getByRole('heading', { name: 'Second' }).waitFor();

  // The record is emptied so that only the calls caused by the next switch are counted.
  view.requests.length = 0;
  await select(first);
  await panel().getByRole('region', { name: 'Last visible context' }).getByText('All is well.').waitFor();
  await panel().getByRole('region', { name: 'Recent tools' }).getByText('get_goal').waitFor();
  // Exactly one request, for the task switched to; a second one, or one for the task that was
  // left, would fail here.
  expect(view.sent(afterAction.get)).toEqual([[first]]);

  view.refuseNext(afterAction.get, 'The log is locked');
  await button('Refresh').click();
  await panel().getByRole('alert').getByText('The log is locked').waitFor();
  // The sections of the earlier report must be gone, not left standing under the error.
  expect(await panel().getByRole('region').count()).toBe(0);
});
