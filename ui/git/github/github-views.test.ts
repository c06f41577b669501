/*
 * Works the GitHub dialogs in a page as a user would, against repositories of the test hub and git
 * repositories made for each test. A test first prepares branches, links and answers that are held
 * or refused, then clicks, and checks fields, toasts, sent calls and pushed branches. A held
 * answer lets it act while the request is under way: it waits for "arrived", does something else,
 * then calls release().
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, expect, test } from 'vitest';
import { clipboard, files, github, projects, review, turn } from '#bridge';
import { createRepository } from '#tests/git';
import { TOKEN, useGitHub } from '#tests/github';
import { tempFolder } from '#tests/temp';
import { hold } from '#tests/view';
import { useEnvironmentView } from '../fixtures/environment-view';

const hub = await useGitHub();
const { view, open, show, select, button, dialog, click, sawToast, toasts, taskIn, projectOf, tab, newTask } =
  useEnvironmentView({ env: hub.env });
const field = (label: string) => dialog('New pull request').getByLabel(label);
const NEW_PR = 'New PR (feat/x → main)';

// The token is put straight into the back end's settings, so no test has to connect through the
// Settings dialog first.
beforeEach(() =>
  view.inBackEnd(
    ({ settings }, token) => settings.setKey('github-access-token', token, { allowPlaintext: true }),
    TOKEN,
  ),
);

/** A task in a clone of "octo/app", on a branch with one commit that GitHub does not have. */
async function linkedTask() {
  const remote = hub.addRepository('octo/app');
  const repo = createRepository({ 'a.txt': 'one\n' });
  repo.git('remote', 'add', 'origin', remote.folder());
  // Only main is pushed. The branch made after it stays unknown to GitHub until the dialog pushes
  // it.
  repo.git('push', '-u', 'origin', 'main');
  repo.git('checkout', '-b', 'feat/x');
  // One line replaced in one commit is what a later test reads after the push as "↑1 ↓0" and "+1
  // -1".
  repo.commit({ 'a.txt': 'two\n' });
  const { taskId, projectId } = await taskIn(repo.root);
  await view.call(github.assignRepoToProject, { projectId, owner: 'octo', repo: 'app', localPath: repo.root });
  return { remote, repo, taskId };
}

test('a pull request is opened with the text that was typed before the panel changed its tab', async () => {
  const { remote, repo, taskId } = await linkedTask();
  // GitHub numbers issues and pull requests in one sequence, so six issues make the new pull
  // request #7.
  for (let count = 0; count < 6; count++) remote.addIssue();
  // The last space is cut because the dialog trims the body before sending it; with the space, the
  // record would not equal this text.
  const body = 'word '.repeat(100).trim();
  const model = hold();
  // The first answer waits for model.release() and then calls enter_plan_mode, so the test picks
  // the moment at which the panel changes its tab. The second answer stalls, which leaves a turn
  // running that a stray Escape could interrupt; the last check of the test rules that out.
  view.provider.script([model, { call: 'enter_plan_mode', args: {} }], ['Planning', { stall: true }]);
  await open(taskId, 'environment');
  await view.page.locator('[data-chat-input]').fill('Go');
  await view.page.keyboard.press('Enter');

  await button(NEW_PR).click();
  await view.page.getByText('A new branch can be compared after the push.').waitFor();
  await field('Open as draft').check();
  await field('Body (markdown)').fill(body);
  // A failed status makes the panel warn about stale values. The open dialog must keep its head
  // branch through that.
  const recover = view.answer(review.status, () => Promise.reject(new Error('Busy')));
  await view.push(review.onChanged, { cwd: repo.root });
  await view.page.getByText('displayed values may be stale').waitFor();
  expect(await field('Head').inputValue()).toBe('feat/x');

  recover();
  model.release();
  await dialog('New pull request').waitFor({ state: 'detached' });
  await tab('Environment').click();
  await button(NEW_PR).click();
  // The dialog went away with its tab, so this text has to come from the stored form draft.
  expect(await field('Body (markdown)').inputValue()).toBe(body);
  // Escape closes by onClose alone and leaves the draft. "Cancel" would clear it, and the pull
  // request below would lose its body.
  await view.page.keyboard.press('Escape');
  await button(NEW_PR).click();
  const creation = view.holdNext(github.createPullRequest);
  await click('Push & open draft PR');
  await creation.arrived;
  // During creation the dialog has no onClose, so Escape leaves it open, and "Cancel" is disabled.
  await view.page.keyboard.press('Escape');
  expect(await dialog('New pull request').getByRole('button', { name: 'Cancel' }).isDisabled()).toBe(true);
  creation.release();
  await sawToast('PR #7 created');
  expect(remote.pulls[0]?.record).toMatchObject({ head: { ref: 'feat/x' }, base: { ref: 'main' }, draft: true, body });
  await button('#7 feat/x').waitFor();

  await button('Pull requests').click();
  await dialog('Pull requests').getByText('draft').waitFor();
  view.refuseNext(clipboard.writeText, 'No clipboard');
  await dialog('Pull requests').getByRole('button', { name: 'Copy' }).click();
  await sawToast('Copy failed');
  expect(await toasts()).not.toContain('PR URL copied');
  await view.page.keyboard.press('Escape');
  await dialog('Pull requests').waitFor({ state: 'detached' });
  expect(view.sent(turn.interrupt)).toEqual([]);
});

test('nothing is pushed from the default branch, and a detached HEAD offers no pull request', async () => {
  const { repo, taskId } = await linkedTask();
  repo.git('checkout', 'main');
  repo.commit({ 'b.txt': '' });
  await open(taskId, 'environment');
  await button('New PR from main…').click();
  // The base is trimmed before it is compared, so " main " still equals the head "main" and the
  // dialog stops before the push.
  await field('Base').fill(' main ');
  await click('Push & open PR');
  await sawToast('Create a branch first: base and head are the same.');
  expect(view.sent(github.pushBranch)).toEqual([]);
  await click('Cancel');

  repo.git('checkout', '--detach');
  // Waiting for this button shows that the panel has noticed the detached HEAD. The count on the
  // next line does not wait by itself.
  await button('HEAD').waitFor();
  expect(await view.page.getByRole('button', { name: /^New PR/ }).count()).toBe(0);
});

test('a refused push stays in the dialog, and "Cancel" during a push opens no pull request', async () => {
  const { remote, taskId } = await linkedTask();
  await open(taskId, 'environment');
  await button(NEW_PR).click();
  await field('Title').fill('Kept');
  // "Authentication" in the text matches the pattern that adds the "Reconnect GitHub" button to
  // the banner.
  view.refuseNext(github.pushBranch, 'Authentication failed');
  await click('Push & open PR');
  await click('Reconnect GitHub');
  await dialog('Settings').waitFor();
  await view.page.keyboard.press('Escape');

  await button(NEW_PR).click();
  // Reconnecting closes the dialog without clearing its draft, so the title is still there.
  expect(await field('Title').inputValue()).toBe('Kept');
  const push = view.holdNext(github.pushBranch);
  await click('Push & open PR');
  await push.arrived;
  // "Cancel" stays enabled while the push runs. It closes the dialog but does not stop the push,
  // which then ends with a toast and without a pull request.
  await click('Cancel');
  await button(NEW_PR).click();
  // The running step is stored by repository and branch, outside the dialog, so a newly opened one
  // is busy too. The label is "Creating…" during the push as well.
  expect(await view.page.getByRole('button', { name: 'Creating…' }).isDisabled()).toBe(true);
  push.release();
  await sawToast('Branch pushed. No pull request was opened.');
  expect(remote.git('branch', '--list', 'feat/x')).toBe('feat/x');
  // Leaving the Base field starts a new comparison even though its text is unchanged. GitHub knows
  // the branch by now, so totals replace the earlier warning.
  await field('Base').focus();
  await view.page.keyboard.press('Tab');
  await view.page.getByText('ahead · ↑1 ↓0 · 1 files · +1 -1').waitFor();
  expect(view.sent(github.createPullRequest)).toEqual([]);
});

test('a clone is linked for the task that began it, which moves there only when it is asked', async () => {
  const remote = hub.addRepository('octo/lib');
  createRepository({ 'lib.txt': '' }).git('push', remote.folder(), 'main');
  const [a, b] = [await taskIn(createRepository({ a: '' }).root), await taskIn(tempFolder())];
  const linkOf = async (projectId: string) => (await view.call(github.getProjectRepo, { projectId }))?.localPath;
  // The handler below reads this variable at each call, so a new value later sends the second
  // clone to another folder.
  let folder = tempFolder();
  view.answer(github.pickCloneDir, () => folder);
  await open(a.taskId, 'environment');

  await button('Link GitHub repo…').click();
  const clone = view.holdNext(github.clone);
  await click('Clone');
  await clone.arrived;
  // The task is switched while the clone is held. The link must still go to the project of a,
  // where the clone began.
  await select(b.taskId);
  await show('environment');
  await button('Link GitHub repo…').click();
  // The busy repository is not tied to a task, so the picker opened from b shows the clone that a
  // started.
  await view.page.getByRole('button', { name: 'Working…' }).waitFor();
  clone.release();
  await view.page.getByRole('button', { name: 'Working…' }).waitFor({ state: 'detached' });
  expect(await dialog('Switch workspace').count()).toBe(0);
  // The clone lies in a subfolder named after the repository, and the project of b stays without a
  // link.
  expect([await linkOf(a.projectId), await linkOf(b.projectId)]).toEqual([join(folder, 'lib'), undefined]);

  await select(a.taskId);
  await button('octo/lib local').click();
  folder = tempFolder();
  await click('Clone again');
  await dialog('Switch workspace').getByRole('button', { name: 'OK' }).click();
  await dialog('Choose a GitHub repository').waitFor({ state: 'detached' });
  // The project is looked up from the task again, not taken from a.projectId, because the project
  // the task has after the switch is the one to check.
  const project = await view.call(projects.get, (await projectOf(a.taskId))!);
  expect([project.path, await linkOf(project.id)]).toEqual([join(folder, 'lib'), join(folder, 'lib')]);
  expect(view.sent(files.setWorkdir)).toEqual([]);
  await view.page.getByText('lib · Local · main').waitFor();

  await button('Remove octo/lib').click();
  await button('Link GitHub repo…').waitFor();
});

test('the picker filters, a project without a folder follows its clone, and another takes that clone', async () => {
  createRepository({ 'lib.txt': '' }).git('push', hub.addRepository('acme/tool').folder(), 'main');
  for (const name of ['acme/site', 'octo/tool']) hub.addRepository(name);
  const [taskId, folder] = [await newTask(), tempFolder()];
  await view.call(projects.assignConversation, taskId, (await view.call(projects.create, { name: 'Bare' })).id);
  const other = await taskIn(tempFolder());
  view.answer(github.pickCloneDir, () => folder);
  await open(taskId, 'environment');

  await button('Link GitHub repo…').click();
  // Trimmed and in lower case, the search finds acme/tool and octo/tool; the owner filter then
  // leaves one row.
  await view.page.getByLabel('Search repositories').fill(' TOOL ');
  await view.page.getByLabel('Owner', { exact: true }).selectOption('acme');
  await expect.poll(() => dialog('Choose a').getByRole('listitem').count()).toBe(1);
  await click('Clone');
  await dialog('Switch workspace').getByRole('button', { name: 'OK' }).click();
  await view.page.getByText('Bare · Local · main').waitFor();

  await select(other.taskId);
  await show('environment');
  await button('Link GitHub repo…').click();
  await click('Open');
  await button('acme/tool local').waitFor();
  await dialog('Choose a').waitFor({ state: 'detached' });
  // One call is expected over both tasks together, with the folder of the clone as its argument.
  expect(view.sent(files.setWorkdir)).toEqual([[join(folder, 'tool')]]);
});

test('whatever order the answers come in, no frame shows a task with what belongs to another', async () => {
  const tasks: string[] = [];
  for (const name of ['own-0', 'own-1', 'own-2']) {
    const repo = createRepository({ a: '' });
    // Branch, repository and pull request title carry the same mark, so text that belongs to
    // another task can be recognised on the page.
    repo.git('checkout', '-b', name);
    hub.addRepository(`octo/${name}`).addPull({ title: name });
    const { taskId, projectId } = await taskIn(repo.root, name);
    await view.call(github.assignRepoToProject, { projectId, owner: 'octo', repo: name });
    await view.call(github.bindPullRequest, { conversationId: taskId, owner: 'octo', repo: name, number: 1 });
    tasks.push(taskId);
  }
  await open();
  // Each task shows its panel once while answers are still quick; the delays come after that.
  for (const taskId of tasks) {
    await select(taskId);
    await show('environment');
  }

  let answers = 0;
  // The waits run 0, 137, 274, 11, 148 ms and so on, so a later question can be answered before an
  // earlier one.
  const late = <Data>(data: Data) => sleep((answers++ * 137) % 400, data);
  view.answer(review.status, (args) => view.call(review.status, args).then(late));
  view.answer(github.getProjectRepo, (args) => view.call(github.getProjectRepo, args).then(late));
  view.answer(github.listConversationPullRequests, (args) =>
    view.call(github.listConversationPullRequests, args).then(late),
  );
  // The array stays in the page and the handle points to it, so frames recorded after this call
  // are still there when jsonValue() reads them at the end.
  const mixed = await view.page.evaluateHandle(() => {
    const frames: string[] = [];
    const look = () => {
      const text = [...document.querySelectorAll('main, #workspace-content')].map((part) => part.textContent).join();
      // The set counts different marks: own-0 twice is one, own-0 beside own-1 is two and the
      // frame is recorded. Without a match the set is empty.
      if (new Set(text.match(/own-\d/g)).size > 1) frames.push(text);
      requestAnimationFrame(look);
    };
    look();
    return frames;
  });
  // The pauses between selections use the same counter, so a task can be left before its answers
  // have come. The last index is 0, and the checks below wait for own-0 to settle before they read
  // the frames.
  for (const index of [0, 1, 0, 2, 1, 2, 0, 2, 1, 0, 1, 2, 0]) await select(tasks[index]!).then(late);
  await button('#1 own-0').waitFor();
  await button('New PR (own-0 → main)').waitFor();
  expect(await mixed.jsonValue()).toEqual([]);
});
