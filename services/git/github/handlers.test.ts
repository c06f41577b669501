/*
 * Drives the GitHub handlers from the bridge down to a fake hub that keeps repositories, pull
 * requests and checks. Before each test the handlers are registered, a token is stored and
 * `octo/app` is added, so a test begins connected and with one repository. It then changes the
 * hub's records directly, calls over the bridge, and compares the answers with those records or
 * with `hub.requests`. Several tests create more than a hundred entries, so that reading a single
 * page would not be enough.
 */
import { beforeEach, expect, test } from 'vitest';
import { github, projects, type ReviewEvent } from '#bridge';
import { createConversation, registerProjectsHandlers } from '#services/conversations';
import { setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import { createRepository } from '#tests/git';
import { type FakeRepository, TOKEN, useGitHub } from '#tests/github';
import { tempFolder } from '#tests/temp';
import { KEYCHAIN } from './connection/token';
import { registerGitHubHandlers } from './handlers';

const desktop = useDatabase();
const hub = await useGitHub();
const APP = { owner: 'octo', repo: 'app' };
/**
 * Number 1 is right only for the first pull request that a test opens in `app`.
 */
const PULL = { ...APP, number: 1 };
let app: FakeRepository;

beforeEach(() => {
  registerGitHubHandlers();
  // With no mode set, a stored token is enough for `currentMode` to give "oauth".
  setKey(KEYCHAIN.accessToken, TOKEN);
  app = hub.addRepository('octo/app');
});

test('repositories are read beyond the first page, and a linked one names its clone', async () => {
  registerProjectsHandlers();
  // With `octo/app` from the setup this makes 151 repositories, more than one page of 100 can
  // hold.
  for (let index = 0; index < 150; index++) hub.addRepository(`octo/r${index}`);
  const localPath = tempFolder();
  const { id: projectId } = await desktop.call(projects.create, { name: 'App' });
  // The first link brings the folder. The second names another repository without a folder, and
  // the stored one must still be there.
  await desktop.call(github.assignRepoToProject, { projectId, owner: 'octo', repo: 'r0', localPath });
  const link = await desktop.call(github.assignRepoToProject, { projectId, ...APP });
  expect(link).toMatchObject({ repoId: app.record.id, fullName: 'octo/app', localPath });
  expect(await desktop.call(github.getProjectRepo, { projectId })).toEqual(link);

  const all = await desktop.call(github.repositories);
  // One full page of 100 and a second one of 51.
  expect(all).toHaveLength(151);
  // The second link replaced the first, so `octo/r0` no longer has a clone and just one of the 151
  // names a folder.
  expect(all.filter((repo) => repo.localPath)).toMatchObject([{ ...{ owner: 'octo', name: 'app' }, localPath }]);
  // Both numbers are out of range and are brought into it: the answer is one full page, neither an
  // error nor the whole list.
  expect(await desktop.call(github.repositories, { page: 0, perPage: 500 })).toHaveLength(100);
  await desktop.call(github.unlinkRepo, { projectId });
  // Without a link the member is missing altogether, not null.
  expect(await desktop.call(github.getRepository, APP)).not.toHaveProperty('localPath');
});

test('a branch is compared, becomes a pull request of the task, and is bound again at a new commit', async () => {
  const { git, commit } = createRepository({ 'a.txt': 'a\n' });
  git('checkout', '-b', 'feat/x');
  commit({ 'a.txt': 'b\n' });
  // Both branches have to be in the hub's repository before they can be compared.
  git('push', app.folder(), '--all');
  const { id: conversationId } = createConversation('model');
  // The head has the "owner:branch" form and a slash in its name, so the comparison works only if
  // the colon is let through and the slash is encoded.
  const branches = { ...APP, base: 'main', head: 'octo:feat/x' };
  expect(await desktop.call(github.compare, branches)).toMatchObject({
    aheadBy: 1,
    commits: [{ message: 'Change', author: 'Tester' }],
    files: [{ filename: 'a.txt', additions: 1, deletions: 1 }],
  });

  await desktop.call(github.createPullRequest, { ...branches, title: 'First', conversationId });
  const bindings = () => desktop.call(github.listConversationPullRequests, { conversationId });
  const [created] = await bindings();
  // The binding that comes with the creation has no repository id yet. Binding by hand below fills
  // it in.
  expect(created).toMatchObject({ prNumber: 1, repoId: null, headSha: git('rev-parse', 'HEAD') });
  // The pull request moves to a new commit. Binding it again must take over `headSha` but keep the
  // first `createdAt`.
  const headSha = app.pulls[0]!.push();
  const bound = await desktop.call(github.bindPullRequest, { ...PULL, conversationId });
  expect(bound).toMatchObject({ repoId: app.record.id, headSha, createdAt: created!.createdAt });
  // The list still has one entry, so the second binding updated the row and added none.
  expect(await bindings()).toEqual([bound]);

  // There is no conversation with this id. The pull request must be created all the same, and the
  // list below shows it.
  await desktop.call(github.createPullRequest, { ...branches, title: 'Second', conversationId: 'deleted' });
  // Only `merged_at` is set here, as in GitHub's lists, so `merged: true` has to be derived from
  // the time.
  Object.assign(app.pulls[0]!.record, { state: 'closed', merged_at: '2024-02-03T00:00:00Z' });
  app.addIssue({ title: 'Bug' });
  expect(await desktop.call(github.pullRequests, APP)).toMatchObject([{ title: 'Second', merged: false }]);
  expect(await desktop.call(github.pullRequests, { ...APP, state: 'closed' })).toMatchObject([{ merged: true }]);
  // The repository has two pull requests by now, and only the real issue may appear.
  expect(await desktop.call(github.listIssues, APP)).toMatchObject([{ title: 'Bug', user: { login: 'octo' } }]);
});

test('a review is posted, answered and resolved, and long discussions are read whole', async () => {
  const pull = app.addPull();
  const comment = { path: 'a.txt', body: 'Why?', line: 3, side: 'RIGHT' } as const;
  await desktop.call(github.createPullRequestReview, { ...PULL, body: ' ', commitId: 'abc1234', comments: [comment] });
  // The blank body is left out and the missing event has become "COMMENT". The comment arrives
  // with no members beyond those that were given.
  expect(hub.requests.at(-1)?.body).toEqual({ event: 'COMMENT', commit_id: 'abc1234', comments: [comment] });
  const commentId = pull.comments[0]!.id;
  await desktop.call(github.replyToReviewComment, { ...PULL, commentId, body: 'Because' });
  // With the first comment and its reply this makes 122 comments. The reply joins the first
  // thread, so there are 121 threads, and both lists run past 100.
  for (let index = 0; index < 120; index++) pull.addComment();

  const comments = await desktop.call(github.listPullRequestReviewComments, PULL);
  const threads = await desktop.call(github.listPullRequestReviewThreads, PULL);
  expect([comments.length, threads.length, comments[1]?.inReplyToId]).toEqual([122, 121, commentId]);
  expect(threads[0]?.comments).toMatchObject([{ databaseId: commentId }, { body: 'Because' }]);
  const thread = { threadId: threads[0]!.id };
  expect(await desktop.call(github.resolveReviewThread, thread)).toEqual({ resolved: true });
  expect(await desktop.call(github.unresolveReviewThread, thread)).toEqual({ resolved: false });
  // The prefix shows that the refusal came as an error inside a successful answer: a refused
  // status would read "GitHub GraphQL" and its number.
  await expect(desktop.call(github.resolveReviewThread, { threadId: 'x' })).rejects.toThrow('GraphQL error: Could not');
});

test('checks count as success only when all of them were read', async () => {
  const pull = app.addPull();
  const status = () => desktop.call(github.getPullRequestStatus, PULL);
  // No checks at all is neutral, not success.
  expect((await status()).overall).toBe('neutral');
  pull.statuses.push({ context: 'lint', state: 'success' });
  // Odd runs succeed and even ones are skipped, so skipped runs must not spoil the success. With
  // 145 of them, the runs do not fit on a page of 100.
  for (let index = 0; index < 145; index++) pull.addCheckRun(`job ${index}`, index % 2 ? 'success' : 'skipped');
  expect((await status()).overall).toBe('success');
  // A run without a conclusion is still going, and one such run among all the finished ones holds
  // back the success.
  pull.addCheckRun('slow');
  expect((await status()).overall).toBe('pending');
  // Index 136 lies beyond the first hundred, so the failure shows only if later runs are read too.
  // It also outweighs the run that is still pending.
  pull.checkRuns[136]!.conclusion = 'timed_out';
  expect((await status()).overall).toBe('failure');

  // When the runs can't be read, an entry of their own stands in for them and keeps the result at
  // pending, although the one status that was read is a success.
  hub.fail(/check-runs/, 502);
  const unread = {
    context: 'Checks could not be read',
    source: 'check-run',
    description: expect.stringContaining('502'),
  };
  expect(await status()).toMatchObject({ overall: 'pending', checks: [{ context: 'lint' }, unread] });
});

test('what could change the address, or is plainly wrong, is refused without a request', async () => {
  // The keys are the expected messages, so no two cases may share one. `ask` gives the whole
  // answer with its `success` flag, where `call` would throw. For the comparison both refs are
  // wrong, and the message shows that the head is checked first.
  const refusals = {
    'Invalid repository owner/name': desktop.ask(github.clone, { owner: '..', repo: 'x', targetDir: 'x' }),
    'targetDir must not begin with "-"': desktop.ask(github.clone, { ...APP, targetDir: '--upload-pack=x' }),
    'Invalid repo': desktop.ask(github.listIssues, { ...APP, repo: 'app/../../user' }),
    'Invalid PR number': desktop.ask(github.getPullRequest, { ...APP, number: 1.5 }),
    'Invalid head ref': desktop.ask(github.compare, { ...APP, base: '-x', head: '-x' }),
    'PR title is required': desktop.ask(github.createPullRequest, { ...APP, base: 'a', head: 'b', title: ' ' }),
    'Invalid review event: approve': desktop.ask(github.createPullRequestReview, {
      ...PULL,
      event: 'approve' as ReviewEvent,
    }),
    'Project p not found': desktop.ask(github.assignRepoToProject, { ...APP, projectId: 'p' }),
    [`Only ${hub.origin} addresses are allowed`]: desktop.ask(github.openInBrowser, `${hub.origin}@evil.test/`),
  };
  for (const [error, answer] of Object.entries(refusals)) expect(await answer).toEqual({ success: false, error });
  await desktop.call(github.openInBrowser, app.record.html_url);
  // The opener holds a single address, so the refused one was not opened: it begins with the hub's
  // origin, but what stands before an "@" is user information, and the host comes after it.
  expect([hub.requests, desktop.opener.opened]).toEqual([[], [app.record.html_url]]);
});
