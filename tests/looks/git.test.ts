/*
 * Brings the git and GitHub parts of the interface into one state after another and hands each to
 * `look` with a name and, where needed, window sizes. A test builds a real repository on disk,
 * opens a task in it and clicks through the panel and its dialogs. The hub and the view are made
 * once, when the module loads, and the tests share them. Order matters within a test: signed-out
 * states come before the sign-in, and a call is made to fail only after the states that need it to
 * work.
 */
import { join } from 'node:path';
import { beforeEach, test } from 'vitest';
import { github, review, settings, worktree } from '#bridge';
import { createRepository } from '#tests/git';
import { TOKEN, useGitHub } from '#tests/github';
import { BOTH, lookThrough, NARROW, WIDE } from '#tests/looks';
import { tempFolder } from '#tests/temp';
import { useEnvironmentView } from '../../ui/git/fixtures/environment-view';

const hub = await useGitHub();
const { view, open, show, panel, button, dialog, click, taskIn } = useEnvironmentView({ env: hub.env });
const look = lookThrough(view);

/**
 * Eighteen characters times eleven make 198 without a space to break at. With `.ts` that is a file
 * name of 201 characters, below the 255 that common file systems allow. Some names take a slice:
 * `slice(0, 60)` is three whole repeats and then `delive`.
 */
const ENDLESS = 'delivery-attempts-'.repeat(11);
const press = (key: string) => view.page.keyboard.press(key);
const context = () => view.page.getByRole('button', { name: 'Task context' });

// Vitest runs a function returned from `beforeEach` as a clean-up after the test. `void` makes the
// hook return nothing, whatever `view.answer` gives back.
beforeEach(() => void view.answer(settings.isEncryptionAvailable, () => true));

const SENDER = `import { sign } from './sign';
import { sendOnce } from './send-once';
import { store } from './store';

export interface Hook {
  url: string;
}

export async function deliver(hook: Hook) {
  const body = sign(hook.payload);
  const res = await sendOnce(hook, body);
  if (!res.ok) store.drop(hook);
}
`;

/** A repository with a change of each kind, on a branch one commit ahead of its remote. */
function changedRepository() {
  const repo = createRepository({ 'src/deliver.ts': SENDER, 'src/send-once.ts': '', 'src/store.ts': 'old' });
  repo.addOrigin();
  repo.git('checkout', '-b', 'webhook-retry');
  repo.git('push', '-u', 'origin', 'webhook-retry');
  // This commit has to follow the push. Made before it, the commit would reach the remote too and
  // the branch would be level with it.
  repo.commit({ 'CHANGELOG.md': '' });
  repo.write({ 'src/retry.ts': 'export const ATTEMPTS = 5;\n' });
  // Stages the new `src/retry.ts`. The edits below are written afterwards so that they stay
  // unstaged, and `rm --cached` also has to wait, because `add` would put that file back into the
  // index.
  repo.git('add', '.');
  // `replace` leaves the text as it is when nothing matches, so these strings must follow every
  // edit of `SENDER`. The second one ends in a line comment, which swallows the semicolon of the
  // old call.
  const retrying = SENDER.replace("import { sendOnce } from './send-once'", "import { post } from './http'")
    .replace('await sendOnce(hook, body)', `await post(hook, body); // ${ENDLESS}`)
    .replace('  if (!res.ok) store.drop(hook);', '  if (!res.ok) await wait(backoff(1));');
  repo.write({ 'src/deliver.ts': retrying, 'src/store.ts': 'new', [`test/${ENDLESS}.ts`]: '' });
  // The file leaves the index but stays on disk, so git reports it both as a staged deletion and
  // as an untracked file.
  repo.git('rm', '--quiet', '--cached', 'src/send-once.ts');
  return repo;
}

test('local changes, the environment, branches and worktrees', async () => {
  const repo = changedRepository();
  // Adds fourteen branches: `old/idea`, the long one, and `try/0` to `try/11`.
  for (const name of ['old/idea', `try/${ENDLESS}`, ...Array.from({ length: 12 }, (_, n) => `try/${n}`)]) {
    repo.git('branch', name);
  }
  const { taskId } = await taskIn(repo.root, 'Retry failed webhook deliveries');
  await open(taskId, 'review');
  await panel().getByRole('button', { name: 'M src/deliver.ts' }).waitFor();
  await look('git-review-unselected', [NARROW]);
  await look('git-review', BOTH, async () => {
    await panel().getByRole('button', { name: 'M src/deliver.ts' }).click();
    await button('Fix this →').first().waitFor();
  });
  await look('git-review-discard', BOTH, async () => {
    // `hasText` matches a part of the text, so the row is found by its path. The question is
    // opened but not confirmed, so the change stays in the repository.
    const row = panel().locator('[data-index]', { hasText: 'src/deliver.ts' });
    await row.getByRole('button').first().click();
    await row.getByRole('button', { name: 'Discard changes' }).click();
    await panel().getByRole('alertdialog').waitFor();
  });

  await show('environment');
  await button('webhook-retry').waitFor();
  await look('git-environment');
  await look('git-branches', BOTH, async () => {
    await button('webhook-retry').click();
    await dialog('Branches').getByText('old/idea').waitFor();
    await click('Create and checkout new branch…');
  });
  await press('Escape');
  await look('git-work-mode', [NARROW], async () => {
    await button('Local').click();
    await view.page.getByRole('menu', { name: 'Work mode' }).waitFor();
  });
  await press('Escape');
  await look('git-commit', BOTH, () => button('Commit').click());
  await press('Escape');

  // The failing answer is in place before the event goes out, so that the status read which the
  // event sets off runs into it.
  view.answer(review.status, () => Promise.reject(new Error('fatal: index file corrupt')));
  await view.push(review.onChanged, { cwd: repo.root });
  await panel().getByRole('button', { name: 'Retry' }).waitFor();
  await look('git-environment-failed', [WIDE]);
  await show('review');
  await panel().getByRole('alert').waitFor();
  await look('git-review-failed', [WIDE]);
});

test('the task context and the worktree manager', async () => {
  const repo = changedRepository();
  const { taskId } = await taskIn(repo.root, 'Retry failed webhook deliveries');
  for (const name of ['backoff', ENDLESS.slice(0, 120)]) {
    // `tempFolder()` is called anew for each worktree, and the worktree gets a path of its own
    // inside that folder.
    await view.call(worktree.create, { cwd: repo.root, branch: name, path: join(tempFolder(), name) });
  }
  await open(taskId);
  await context().click();
  await dialog('Task context details').getByRole('button', { name: 'Commit' }).waitFor();
  await look('git-context');
  await click('Worktree manager');
  // The three are the main checkout, which git counts as a worktree, and the two created above.
  await view.page.getByText('Existing (3)').waitFor();
  await look('git-worktrees');
  // Nothing has been filled in, so this click leads to the message about the required fields.
  await click('Create worktree');
  await view.page.getByText('Branch and path are required').waitFor();
  await look('git-worktrees-failed', [NARROW]);
});

/**
 * Stores the token from inside the back end. The `settings` used here is the one that `inBackEnd`
 * passes in and hides the import of the same name; the token travels as an argument.
 */
const signIn = () =>
  view.inBackEnd(
    ({ settings }, token) => settings.setKey('github-access-token', token, { allowPlaintext: true }),
    TOKEN,
  );

const PATCH =
  "@@ -1,3 +1,3 @@\n import { sign } from './sign';\n-import { sendOnce } from './send-once';\n+import { post } from './http';";

test('GitHub: the picker, the dialog and the review of pull requests', async () => {
  const remote = hub.addRepository('octo/ledger-api');
  for (const name of ['storefront', 'field-notes', ENDLESS.slice(0, 100)]) {
    Object.assign(hub.addRepository(`octo/${name}`).record, { private: name === 'field-notes', description: ENDLESS });
  }
  const repo = changedRepository();
  // The remote made by `changedRepository` is swapped for the hub's folder, so pushes from here on
  // land in the repository that the hub serves.
  repo.git('remote', 'set-url', 'origin', remote.folder());
  // `webhook-retry~1` is the commit before `CHANGELOG.md` and becomes `main`. It names a commit
  // and not a branch, so git needs the full `refs/heads/main` to create the target.
  repo.git('push', 'origin', 'webhook-retry~1:refs/heads/main', 'webhook-retry');
  // Puts the branch one commit ahead again, since the push has just brought the remote level. The
  // dialog for a new pull request waits for its "ahead" text further down.
  repo.commit({ 'README.md': '' });
  const { taskId, projectId } = await taskIn(repo.root, 'Retry failed webhook deliveries');
  await open(taskId, 'review');
  await button('Pull requests').click();
  await panel().getByText('Connect GitHub from Settings').waitFor();
  await look('github-signed-out', [WIDE]);
  await show('environment');
  await look('github-picker-signed-out', [NARROW], () => button('Connect GitHub…').click());
  await press('Escape');

  await signIn();
  await open(taskId, 'environment');
  await look('github-picker', BOTH, async () => {
    await button('Link GitHub repo…').click();
    await dialog('Choose a').getByText('octo/storefront').waitFor();
  });
  await press('Escape');

  // This one has to be added first: it is bound as number 1 below and looked up as `#1 Retry
  // failed`.
  const pull = remote.addPull({ title: 'Retry failed webhook deliveries' });
  remote.addPull({ title: `Draft ${ENDLESS}`, draft: true });
  remote.addPull({ title: 'Round currencies once', user: { login: ENDLESS.slice(0, 60) } });
  pull.addFile('src/deliver.ts', PATCH);
  pull.addFile(`src/${ENDLESS}.ts`, PATCH);
  // Three outcomes: passed, failed, and `deploy`, which is given no conclusion.
  pull.addCheckRun('build', 'success');
  pull.addCheckRun(ENDLESS, 'failure');
  pull.addCheckRun('deploy');
  pull.addComment({ path: 'src/deliver.ts', line: 2, body: `Is \`post\` signed? ${ENDLESS}` });
  const link = { projectId, owner: 'octo', repo: 'ledger-api', localPath: repo.root };
  await view.call(github.assignRepoToProject, link);
  // The task's id serves as the conversation id. The task is opened again afterwards, and the wait
  // for "Opened from this chat" shows that the link has arrived.
  await view.call(github.bindPullRequest, { conversationId: taskId, owner: 'octo', repo: 'ledger-api', number: 1 });
  await open(taskId, 'environment');
  await panel().getByText('Opened from this chat').waitFor();
  await look('github-environment');
  await look('github-pulls', BOTH, async () => {
    await button('Pull requests').click();
    await dialog('Pull requests').getByText('Round currencies once').waitFor();
  });
  await press('Escape');
  // Opening the dialog does not push, so the next state is unaffected. The refusal shows once
  // "Push & open PR" is clicked.
  view.answer(github.pushBranch, () => Promise.reject(new Error('Authentication failed for the remote')));
  await look('github-new-pull', BOTH, async () => {
    await panel()
      .getByRole('button', { name: /^New PR/ })
      .click();
    await dialog('New pull request')
      .getByText(/ahead ·/)
      .waitFor();
  });
  await look('github-push-refused', [NARROW], async () => {
    await panel()
      .getByRole('button', { name: /^New PR/ })
      .click();
    await click('Push & open PR');
    await view.page.getByRole('button', { name: 'Reconnect GitHub' }).waitFor();
  });
  await press('Escape');

  await show('review');
  await look('github-review', BOTH, async () => {
    await panel()
      .getByRole('button', { name: /#1 Retry failed/ })
      .click();
    // The counts come from the one `addComment` and the two `addFile` calls above.
    await panel().getByText('Review comments (1)').waitFor();
    await panel().getByText('Files (2)').waitFor();
  });
  await look('github-review-comment', [NARROW], async () => {
    const opener = panel().getByRole('button', { name: /#1 Retry failed/ });
    // The row may still be open from the state before, and then it is left alone. A missing
    // attribute gives null, which does not count as closed either.
    if ((await opener.getAttribute('aria-expanded')) === 'false') await opener.click();
    await button('+ Inline comment').click();
  });
  // Switching to the drafts asks for the list again, and that request meets the failure.
  view.answer(github.pullRequests, () => Promise.reject(new Error('Rate limit exceeded')));
  await button('drafts').click();
  await button('Retry').waitFor();
  await look('github-review-failed', [WIDE]);
});
