import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { conversation, files, github, projects, review } from '#bridge';
import { createRepository } from '#tests/git';
import { TOKEN, useGitHub } from '#tests/github';
import { hold, useView } from '#tests/view';

/**
 * The hub comes first because the view is started with its environment.
 */
const hub = await useGitHub();
const view = useView({ env: hub.env });

const panel = () => view.page.locator('#workspace-content');
/**
 * Without `exact`, "Discard" would also match "Discard changes", as names are otherwise matched by
 * part.
 */
const button = (name: string) => panel().getByRole('button', { name, exact: true });
const shown = (text: string | RegExp) => view.page.getByText(text).first().waitFor();
const composer = () => view.page.locator('[data-chat-input]');

let tasks = 0;

async function openReview(projectId?: string): Promise<void> {
  // The running number makes each title unique, so the click below cannot land on the task of an
  // earlier test.
  const title = `Task ${++tasks}`;
  const { id } = await view.call(conversation.create, view.provider.model);
  await view.call(conversation.updateTitle, id, title);
  if (projectId) await view.call(projects.assignConversation, id, projectId);
  await view.open();
  await view.page.getByTitle(title, { exact: true }).first().click();
  // The shortcut must wait until the new task is the one on screen.
  await view.page.getByRole('main').getByText(title).waitFor();
  await view.page.keyboard.press('Control+Shift+G');
  await button('Local changes').waitFor();
}

describe('local changes', () => {
  const list = () => panel().getByRole('group', { name: 'Changed files' });
  const diff = () => panel().getByRole('group', { name: 'Diff lines' });
  const question = () => panel().getByRole('alertdialog');

  async function openOn({ root }: { root: string }): Promise<void> {
    await view.call(files.setWorkdir, root);
    await openReview();
  }

  async function act(file: string, action: string): Promise<void> {
    // The review ignores a change while its list is loading, so a click made too early would do
    // nothing.
    await panel().locator('[aria-busy="false"]').waitFor();
    // A file in both groups has its unstaged row last.
    const row = list().locator('[data-index]', { hasText: file }).last();
    await row.hover();
    await row.getByRole('button', { name: action, exact: true }).click();
  }

  test('a file stands in both lists, and a hunk goes to the composer whole', async () => {
    // Removing "-- old" and adding "++i" gives the diff lines "--- old" and "+++i", which look
    // like file headers but must be coloured as changes. The three backticks in the file force a
    // fence of four.
    const repository = createRepository({ 'a.sql': '-- old\n```\n' });
    repository.write({ 'a.sql': '-- old\n```\nselect 1;\n' });
    repository.git('add', '.');
    // Written after `git add`, so the same file now has staged and unstaged changes.
    repository.write({ 'a.sql': '++i\u202e\n```\nselect 1;\n', 'new.txt': 'fresh' });
    await openOn(repository);
    await expect
      .poll(() => list().locator('[data-index]').allTextContents())
      .toEqual(['Staged (1)', 'Ma.sql', 'Changes (2)', 'Ma.sql', 'Unew.txt']);

    await button('U new.txt').click();
    await diff().getByText('+fresh').waitFor();
    // The diff of this new file has no hunk header, and the button belongs to a header.
    expect(await button('Fix this →').count()).toBe(0);

    await button('M a.sql').last().click();
    await expect.poll(() => diff().locator('[data-tone="error"]').allTextContents()).toEqual(['--- old']);
    expect(await diff().locator('[data-tone="success"]').allTextContents()).toEqual(['+++i\\u202e']);
    // Both rows have the same path. Only the one in the selected group may be marked.
    expect(await list().locator('[aria-current]').count()).toBe(1);
    await button('Fix this →').click();
    // The `s` flag lets the dot match line breaks, so the hunk is matched from its header to the
    // closing fence.
    await expect
      .poll(() => composer().inputValue())
      .toMatch(/^In `a.sql`, the following hunk needs fixing:\n\n````diff\n@@.*\n````\n\nPlease review/s);

    await list().getByRole('button', { name: 'M a.sql' }).first().hover();
    await button('Unstage').click();
    await expect
      .poll(() => list().locator('[data-index]').allTextContents())
      .toEqual(['Changes (2)', 'Ma.sql', 'Unew.txt']);
  });

  test('a discard destroys only what was shown', async () => {
    const repository = createRepository({ 'a.txt': 'one\n' });
    const content = () => readFileSync(join(repository.root, 'a.txt'), 'utf8');
    repository.write({ 'a.txt': 'two\n' });
    await openOn(repository);
    await button('M a.txt').click();
    await diff().getByText('+two').waitFor();

    // The page still shows "two". Asking for a discard loads the diff again, so the question
    // stands above "three".
    repository.write({ 'a.txt': 'three\n' });
    await act('a.txt', 'Discard changes');
    await question().getByText('Discard changes to a.txt? This is irreversible.').waitFor();
    await diff().getByText('+three').waitFor();
    await view.page.keyboard.press('Escape');
    await question().waitFor({ state: 'detached' });

    await act('a.txt', 'Discard changes');
    await question().waitFor();
    // This time the file changes after the question. The discard compares the diff with the one
    // shown, sends nothing and shows the new text.
    repository.write({ 'a.txt': 'four\n' });
    await button('Discard').click();
    await shown('a.txt changed meanwhile. Check it again.');
    await diff().getByText('+four').waitFor();
    expect([view.sent(review.discard), content()]).toEqual([[], 'four\n']);

    await act('a.txt', 'Discard changes');
    // Nothing has changed since this question, so the file goes back to its committed text.
    await button('Discard').click();
    await shown('No changes — clean working tree.');
    expect(content()).toBe('one\n');
  });

  test('staging keeps the rows, their place and the focus, and a large diff is drawn in part', async () => {
    // Names from 100.txt to 299.txt sort alike as text and as numbers. With the heading at index
    // 0, 200.txt has index 101 and begins at 101 × 28 = 2828 pixels, just below the 2600 scrolled
    // to.
    const all = (text: string) => Object.fromEntries(Array.from({ length: 200 }, (_, n) => [`${n + 100}.txt`, text]));
    const repository = createRepository(all('old\n'));
    // The first line has 3003 characters and is cut at 2000, which leaves out "END" until the
    // whole line is asked for.
    repository.write({ ...all('new\n'), '200.txt': `${'x'.repeat(3000)}END\n${'line\n'.repeat(20_000)}` });
    await openOn(repository);
    await button('M 100.txt').waitFor();
    await list().evaluate((list) => list.scrollTo(0, 2600));

    const reload = hold();
    // The real status is still fetched, but only after the release, so the list can be examined in
    // the middle of a reload.
    view.answer(review.status, (folder) => reload.wait.then(() => view.call(review.status, folder)));
    await act('200.txt', 'Stage');
    await panel().locator('[aria-busy="true"]').waitFor();
    expect(await button('M 200.txt').isVisible()).toBe(true);
    reload.release();
    // The staged row moves to index 1, far above the view, and is no longer drawn.
    await button('M 200.txt').waitFor({ state: 'detached' });
    expect(await list().evaluate((list) => list.scrollTop)).toBe(2600);
    await list().locator(':focus').waitFor();

    await button('Show all').waitFor();
    expect(await diff().textContent()).not.toContain('END');
    // The diff has over 20,000 lines, of which only those near the view may be in the page.
    expect(await diff().locator('[data-index]').count()).toBeLessThan(100);
    await button('Show all').click();
    await diff().getByText('xEND').waitFor();
  });
});

describe('pull requests', () => {
  async function openPull(projectId?: string): Promise<void> {
    await openReview(projectId);
    await showPull();
  }

  async function showPull(): Promise<void> {
    await button('Pull requests').click();
    await panel().getByText('A change').click();
    await shown(/^Files \(/);
  }

  const signIn = () =>
    view.inBackEnd(
      ({ settings }, token) => settings.setKey('github-access-token', token, { allowPlaintext: true }),
      TOKEN,
    );
  const field = (name: string) => panel().getByLabel(name, { exact: true });

  test('the linked repository is chosen, all its files are listed, and a patch goes to the composer', async () => {
    // The second repository is there so that the linked one has to be chosen.
    hub.addRepository('octo/other');
    const pull = hub.addRepository('octo/app').addPull();
    // GitHub gives at most 100 files in a page, so 250 take several requests. The backticks in the
    // patch call for a longer fence again.
    for (let n = 0; n < 250; n++) pull.addFile(`${n}.md`, '@@ -0,0 +1 @@\n+```');
    pull.addCheckRun('build', 'failure');
    await signIn();
    const project = await view.call(projects.ensureForPath, createRepository().root);
    await view.call(github.assignRepoToProject, { projectId: project.id, owner: 'octo', repo: 'app' });
    await openPull(project.id);
    await shown('Files (250)');
    await panel().getByRole('region', { name: 'Status checks' }).getByText('FAILURE').first().waitFor();
    // Not even a first request may go to another repository: the panel waits for the link before
    // it chooses.
    expect(view.sent(github.pullRequests).filter(([{ repo }]) => repo !== 'app')).toEqual([]);

    await button('Send hunk').first().click();
    await expect
      .poll(() => composer().inputValue())
      .toBe(
        `Review octo/app#1 at head ${pull.record.head.sha}.\n\nSelected hunk from \`0.md\`:\n\`\`\`\`diff\n@@ -0,0 +1 @@\n+\`\`\`\n\`\`\`\``,
      );
  });

  test('a review names the commit that was shown, and loses nothing that was not sent', async () => {
    const pull = hub.addRepository('octo/app').addPull();
    await signIn();
    // The checks would notice the new commit too, whenever their next poll comes.
    view.answer(github.getPullRequestStatus, () => ({ sha: '', overall: 'neutral', checks: [] }));
    await openPull();
    await button('+ Inline comment').click();
    await field('Path').fill('a.txt');
    // Not a whole number, so the first attempt to post must be refused.
    await field('Line').fill('1.5');
    await field('Inline comment').fill('Complete');
    await button('+ Inline comment').click();
    await field('Inline comment').last().fill('Without a path');
    await field('Review event').selectOption('Approve');

    // Switching the source unmounts the pull requests panel. The draft has to outlive that.
    await button('Local changes').click();
    await showPull();
    await button('Post review').click();
    await shown('Each inline comment needs a positive whole-number line.');

    await field('Line').first().fill(' 12 ');
    // The new commit arrives after the diff was shown, so the next post is held back and the newer
    // files are loaded.
    const pushed = pull.push();
    pull.addFile('later.txt');
    await button('Post review').click();
    await shown('New commits were pushed. Review them first.');
    await shown('later.txt');
    expect(pull.reviews).toEqual([]);

    await button('Post review').click();
    await shown('Review comments (1)');
    // The second post names the pushed commit, which the user has now been shown.
    expect(pull.reviews).toMatchObject([{ commit_id: pushed, state: 'APPROVED' }]);
    expect(pull.comments).toMatchObject([{ path: 'a.txt', line: 12, side: 'RIGHT', body: 'Complete' }]);
    // The comment without a path was not sent, so its text must still be in the form.
    expect(await field('Inline comment').inputValue()).toBe('Without a path');
  });

  test('the filters choose drafts, own and closed pull requests', async () => {
    const remote = hub.addRepository('octo/app');
    remote.addPull();
    remote.addPull({ draft: true, user: { login: 'other' } });
    remote.addPull({ state: 'closed' });
    await signIn();
    await openReview();
    await button('Pull requests').click();
    // "mine" leaves out #3 because only "all" asks for closed ones. "open" is tried last: the
    // panel starts with it, so clicking it first would change nothing.
    const listed = { drafts: ['#2'], mine: ['#1'], all: ['#3', '#2', '#1'], open: ['#2', '#1'] };
    for (const [filter, numbers] of Object.entries(listed)) {
      await button(filter).click();
      await expect.poll(() => panel().locator('article code').allTextContents()).toEqual(numbers);
    }
  });

  test('checks of another commit load the diff again', async () => {
    const pull = hub.addRepository('octo/app').addPull();
    await signIn();
    // The answer is held until after the push, so the checks can name a newer commit than the diff
    // on screen.
    const checks = view.holdNext(github.getPullRequestStatus);
    await openPull();
    pull.push();
    pull.addFile('later.txt');
    await checks.arrived;
    checks.release();
    await shown('later.txt');
  });
});
