/*
 * Drives the environment panel, the task context and the worktree manager through the real page,
 * against Git repositories made for each test. The helpers from useEnvironmentView open tasks,
 * click and read toasts; results are then checked in the repositories, on the disk or in the
 * requests that were sent. Several tests hold or refuse a request to reach states that would
 * otherwise pass too quickly, such as a commit during a refresh. The order of steps matters within
 * a test, since each builds on the focus and the drafts left by the one before.
 */
import { existsSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { chat, conversation, files, review, turn, worktree } from '#bridge';
import { createRepository, PLAIN_GIT } from '#tests/git';
import { tempFolder } from '#tests/temp';
import { hold } from '#tests/view';
import { useEnvironmentView } from '../fixtures/environment-view';

const { view, open, show, select, button, dialog, click, sawToast, taskIn, newTask, projectOf, focusedName } =
  useEnvironmentView({ env: PLAIN_GIT });
/**
 * The button's name goes on with the summary of the task; a part of the name is enough to find it.
 */
const context = () => view.page.getByRole('button', { name: 'Task context' });
const press = (key: string) => view.page.keyboard.press(key);
const type = (text: string) => view.page.keyboard.type(text);

/**
 * Leaves a turn running: the answer stalls after its first words. Waiting for those words makes
 * sure that the turn has begun when this returns.
 */
async function startTurn(): Promise<void> {
  view.provider.script(['Halfway there', { stall: true }]);
  await view.page.locator('[data-chat-input]').fill('Go');
  await press('Enter');
  await view.page.getByText('Halfway there').first().waitFor();
}

test('a new branch is created, committed to and pushed, and the message outlasts its dialog', async () => {
  const repo = createRepository({ 'a.txt': 'one\n' });
  repo.addOrigin();
  repo.git('push', '-u', 'origin', 'main');
  // The name holds a character that reverses the direction of text. The list has to show it as an
  // escape.
  repo.git('branch', 'old\u202etxt');
  await open((await taskIn(repo.root)).taskId, 'environment');

  await button('main').click();
  await dialog('Branches').getByRole('button', { name: 'old\\u202etxt' }).waitFor();
  // Nothing is clicked first, so this also shows that the search field has the focus.
  await type('MAI');
  await expect
    .poll(() => dialog('Branches').getByRole('button').allInnerTexts())
    .toEqual(['main', 'Create and checkout new branch…']);
  await click('Create and checkout new branch…');
  await type(' feat/x ');
  // Gives the new branch something to commit.
  repo.write({ 'a.txt': 'two\n' });
  await press('Enter');
  await sawToast('Created and switched to feat/x');

  await button('Commit').click();
  await type(' Fix ');
  // Escape closes the dialog but keeps its draft. The typed message has to be there again after a
  // visit to another view.
  await press('Escape');
  await show('sources');
  await show('environment');
  await button('Commit').click();
  // After the refusal the dialog must stay open, with its message, and give the focus back to the
  // field.
  view.refuseNext(review.commit, 'The hook refused');
  await press('Enter');
  await sawToast('The hook refused');

  // Enter also commits while a refresh is on its way.
  await view.page.locator('input:focus').waitFor();
  // Holds just the next status request, the one that the pushed event causes. The refresh after
  // the commit passes, so the push button can appear before the release.
  const refresh = view.holdNext(review.status);
  await view.push(review.onChanged, { cwd: repo.root });
  await refresh.arrived;
  await press('Enter');
  await button('Push (1 ahead)').click();
  refresh.release();
  // With no changes and nothing ahead, the label falls back to this one and the button is
  // disabled.
  await expect.poll(() => button('Commit or push').isDisabled()).toBe(true);
  // Both the trimmed message and the arrival at the remote are checked here.
  expect(repo.git('log', '-1', '--format=%s', 'origin/feat/x')).toBe('Fix');
});

test('the branch row waits for the folder of the new task', async () => {
  const [a, b] = [createRepository({ a: '' }), createRepository({ b: '' })];
  // Both have the branch "other", so a switch in the wrong repository would succeed without an
  // error and show only in the final check.
  for (const repo of [a, b]) repo.git('branch', 'other');
  const [taskA, taskB] = [await taskIn(a.root), await taskIn(b.root)];
  await open(taskB.taskId, 'environment');
  await select(taskA.taskId);
  await show('environment');
  await button('main').waitFor();

  // Keeps the status of the second task from arriving, so that the row has no folder to work on
  // yet.
  const slow = hold();
  view.answer(review.status, async (args) => {
    await slow.wait;
    return view.call(review.status, args);
  });
  await select(taskB.taskId);
  // Force skips Playwright's wait for an enabled button, as this one is expected to do nothing.
  await button('detached HEAD').click({ force: true });
  expect(await dialog('Branches').count()).toBe(0);

  slow.release();
  await button('main').click();
  await click('other');
  await sawToast('Switched to other');
  expect([a, b].map(({ git }) => git('branch', '--show-current'))).toEqual(['main', 'other']);
  // One request, for the second repository: the click during the wait asked for no list.
  expect(view.sent(review.branches)).toEqual([[{ cwd: b.root }]]);
});

test('the task context moves a task, and a dialog opened from it leaves the focus in the composer', async () => {
  const repo = createRepository({ a: '' });
  repo.write({ a: 'changed' });
  const { projectId } = await taskIn(repo.root);
  // This task has no project, unlike the one above that was made for the sake of its project.
  const taskId = await newTask();
  const chosen = tempFolder();
  // Stands for the system's folder picker, which a test cannot operate.
  view.answer(files.pickWorkdir, () => ({ path: chosen, name: 'chosen' }));
  await open(taskId);

  await context().click();
  await dialog('Task context details').getByText('Repository status unavailable.').waitFor();
  await click('Change working folder');
  await dialog('Task context details').getByText(chosen, { exact: true }).waitFor();
  await click('Use launch folder');
  await dialog('Task context details').getByText(view.workspace, { exact: true }).waitFor();

  await view.page.getByLabel('Task project').selectOption(projectId);
  await view.page.getByText('This task uses its project folder.').waitFor();
  expect(await projectOf(taskId)).toBe(projectId);
  await click('Commit');
  await type('Dropped');
  await click('Cancel');
  // The popover that held the clicked row is gone by now, so the focus has to land in the
  // composer.
  await expect.poll(focusedName).toBe('Message Oskavel');
  await context().click();
  await click('Commit');
  // Cancel drops the draft, whereas Escape keeps it.
  expect(await view.page.getByLabel('Commit message').inputValue()).toBe('');
});

test('a worktree gets a task, and is removed only with a warning and while that task rests', async () => {
  const repo = createRepository({ a: '' });
  // The worktree is created through the link and looked for at its real path at the end, so the
  // two spellings have to be treated as one place.
  const [real, link] = [tempFolder(), join(tempFolder(), 'link')];
  symlinkSync(real, link);
  await open((await taskIn(repo.root)).taskId);
  const openManager = async () => {
    await context().click();
    await click('Worktree manager');
  };

  await openManager();
  await click('Create worktree');
  await view.page.getByText('Branch and path are required').waitFor();
  await view.page.getByLabel('Worktree branch').fill(' side ');
  await view.page.getByLabel('Worktree path').fill(join(link, 'side'));
  await click('Create worktree');
  await dialog("Create a new thread for worktree 'side'?").getByRole('button', { name: 'OK' }).click();
  // Place, work mode and branch. The spaces typed around the branch name are gone.
  await expect.poll(() => context().textContent()).toBe('side · Worktree · side');
  const taskId = (await view.call(conversation.list)).find(({ kind }) => kind === 'worktree')!.id;

  await startTurn();
  await openManager();
  await click('Remove');
  await view.page.getByText('is running in this worktree').waitFor();
  // The refusal comes before any request to remove.
  expect(view.sent(worktree.remove)).toEqual([]);

  await view.call(chat.cancel, taskId);
  // Cancelling does not mean that the turn has ended yet, and removal is refused until it has.
  await expect.poll(async () => (await view.call(turn.getState, taskId)).activeTurn).toBeNull();
  await click('Remove');
  await dialog('1 task works there and can no longer run: ').getByRole('button', { name: 'OK' }).click();
  await sawToast('Worktree removed');
  expect(existsSync(join(real, 'side'))).toBe(false);
});

test('a turn locks the branch and the commit', async () => {
  const repo = createRepository({ a: '' });
  repo.write({ a: 'changed' });
  await open((await taskIn(repo.root)).taskId, 'environment');
  // The button is also disabled until the status is known. Seeing it enabled first proves that the
  // turn is what locks it.
  await expect.poll(() => button('Commit').isEnabled()).toBe(true);
  await startTurn();
  expect([await button('main').isDisabled(), await button('Commit').isDisabled()]).toEqual([true, true]);
});
