// GitHub in the real program: the token on its way through git, and a model at work on a pull request.

import { execFileSync, spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { conversation, type Fields, github, permissions, settings } from '#bridge';
import { createRepository } from '#tests/git';
import { CLIENT, type FakePull, type FakeRepository, TOKEN, useGitHub } from '#tests/github';
import { tempFolder, writeFiles } from '#tests/temp';
import { useView } from '#tests/view';

const hub = await useGitHub();
const home = tempFolder();
/**
 * Puts the user octo and the password stale in front of the host, which is the line format of
 * git's credential store. The newline ends the entry, and the first test compares the whole file
 * with this string.
 */
const STALE_ENTRY = `${hub.origin.replace('//', '//octo:stale@')}\n`;
/**
 * Resolved to an absolute path before the wrapper exists. The wrapper's folder comes first on the
 * program's PATH, so a plain "git" inside it would start the wrapper again without end.
 */
const REAL_GIT = execFileSync('sh', ['-c', 'command -v git'], { encoding: 'utf8' }).trim();
writeFiles(home, { '.gitconfig': '[credential]\nhelper = store\n', '.git-credentials': STALE_ENTRY });
// Notes its arguments in the home folder and then becomes the real git, so a token passed on a
// command line would end up in a file that the first test searches.
writeFiles(home, { 'bin/git': `#!/bin/sh\necho "$@" >> ~/arguments\nexec '${REAL_GIT}' "$@"` }, 0o755);

/**
 * With GIT_CONFIG_GLOBAL undefined, git looks for its global configuration in HOME, and so finds
 * the store helper and the stale entry written above.
 */
const view = useView({
  page: new URL('./turns.test-page.tsx', import.meta.url),
  env: { ...hub.env, HOME: home, GIT_CONFIG_GLOBAL: undefined, PATH: join(home, 'bin') + delimiter + process.env.PATH },
});
const APP = { owner: 'octo', repo: 'app' };
let app: FakeRepository;
let conversationId: string;

beforeEach(async () => {
  app = hub.addRepository('octo/app');
  conversationId = (await view.call(conversation.create, view.provider.model)).id;
  // The opener must be replaced before connect runs, since the sign-in hands it a URL and goes on
  // once that has been visited.
  await view.inBackEnd(({ desktop, settings }) => {
    settings.grantPlaintextConsent();
    // A user who agrees at once.
    desktop.opener.url = async (url) => void (await fetch(url));
  });
  await view.call(github.saveOAuthClient, CLIENT);
  await view.call(github.connect);
});

/**
 * Binding records the head that the pull request has at this moment, so a test that needs a moved
 * head pushes afterwards. The page is opened here because run sends its message through it.
 */
async function boundPull(fields?: Fields): Promise<FakePull> {
  const pull = app.addPull(fields);
  await view.call(github.bindPullRequest, { ...APP, number: pull.record.number, conversationId });
  await view.call(settings.set, { toolSurface: 'full' });
  await view.open();
  return pull;
}

/** A turn of one allowed call. Answers the result as the model read it. */
async function run(call: string, args: Fields): Promise<string> {
  await view.call(permissions.setGlobalPolicy, call, 'allow');
  // The first reply makes the call and the second ends the turn. The model is therefore asked
  // twice, and the last message of the last request is the result of the call.
  view.provider.script({ call, args }, 'Done');
  const request = { conversationId, model: view.provider.model, content: 'Go' };
  await view.page.evaluate((request) => window.api.chat.send(request), request);
  return String(view.provider.chats.at(-1)!.messages.at(-1)!.content);
}

const about = ({ record }: FakePull) => ({ fullName: 'octo/app', number: record.number });

test('clone and push sign in past a stale stored password, and leave the token nowhere', async () => {
  const { git } = createRepository({ 'a.txt': 'a' });
  git('push', app.folder(), 'main');
  const cwd = join(tempFolder(), 'app');
  await view.call(github.clone, { ...APP, targetDir: cwd });
  git('-C', cwd, 'branch', 'feat/x');
  expect(await view.call(github.pushBranch, { ...APP, cwd, branch: 'feat/x' })).toMatchObject({ pushed: true });
  expect(app.git('rev-parse', 'feat/x')).toBe(git('rev-parse', 'HEAD'));
  expect(git('-C', cwd, 'rev-parse', '--abbrev-ref', 'feat/x@{upstream}')).toBe('origin/feat/x');

  // Git asks its helper to erase a password that was refused and to store one that worked. An
  // unchanged file shows that neither happened with the program's token.
  expect(readFileSync(join(home, '.git-credentials'), 'utf8')).toBe(STALE_ENTRY);
  // Shows that both commands went through the wrapper. Without this the search below could pass
  // because no arguments were recorded. The s flag lets the dot cross line ends.
  expect(readFileSync(join(home, 'arguments'), 'utf8')).toMatch(/clone.*push/s);
  const search = spawnSync('grep', ['-rlF', '--exclude=keys.json', TOKEN, home, cwd, view.userData], {
    encoding: 'utf8',
  });
  expect(search.stdout).toBe('');
  expect(view.output()).not.toContain(TOKEN);
});

test('a model must name a head that has moved, and reads no token', async () => {
  const pull = await boundPull({ body: `Try ${TOKEN}` });
  // Elements are evaluated from left to right, so the old head is read before the push replaces
  // it.
  const [bound, pushed] = [pull.record.head.sha, pull.push()];
  expect(await run('pr_summary', about(pull))).toBe(
    `Error: Pull request head changed: expected ${bound}, found ${pushed}`,
  );
  const summary = JSON.parse(await run('pr_summary', { ...about(pull), expectedHeadSha: pushed }));
  expect(summary.pullRequest.body).toBe('Try [REDACTED_GITHUB_TOKEN]');
});

test('a review comment stands within the diff, and a key writes once', async () => {
  const [pull, other] = [await boundPull(), await boundPull()];
  const comment = (on: FakePull, line: number) => {
    const place = { reviewId: on.reviews[0]!.id, path: 'a.txt', side: 'RIGHT', line };
    return run('pr_review_comment', {
      ...about(on),
      headSha: on.record.head.sha,
      ...place,
      body: 'Hm',
      idempotencyKey: 'comment-1',
    });
  };
  for (const one of [pull, other]) {
    one.addFile('a.txt', '@@ -10,4 +12,6 @@');
    one.addReview({});
  }
  expect(await comment(pull, 18)).toBe('Error: review line is not present in the current pull request diff');
  // Uses the same key as the refused call before it, so a refusal must not use up the key.
  const first = JSON.parse(await comment(pull, 17));
  expect(JSON.parse(await comment(pull, 17))).toEqual({ ...first, replayed: true });
  // The key is the same but the pull request differs. Answering with the stored result would hide
  // that nothing was written there, so an error is due.
  expect(await comment(other, 17)).toBe('Error: idempotency key was already used for another write');
  expect([pull.comments, other.comments]).toMatchObject([[{ line: 17 }], []]);
});

test('a proposal that does not fit, or whose pull request has moved, changes nothing', async () => {
  const pull = await boundPull();
  const before = { 'a.txt': 'one\r\n', 'c.txt': 'three' };
  writeFiles(view.workspace, before);
  async function propose(body: string) {
    const patch = `*** Begin Patch\n${body}\n*** End Patch`;
    const args = { fullName: 'octo/app', prNumber: 1, headSha: pull.record.head.sha, patch };
    return { proposalId: JSON.parse(await run('pr_patch_propose', args)).id };
  }
  // Both of these changes fit the workspace. The unfit proposal adds a third for c.txt, which
  // holds "three" and not "four", so the failure must also take back the changes to a.txt and
  // b.txt.
  const fitting = '*** Update File: a.txt\n-one\n+1\n*** Add File: b.txt\n+2';
  // Both are proposed before the push, so both carry the old head. The first is accepted while
  // that head still stands, and the second after it has moved.
  const [unfit, outdated] = [await propose(`${fitting}\n*** Update File: c.txt\n-four\n+4`), await propose(fitting)];

  expect(await run('pr_patch_accept', unfit)).toMatch(/^Error: patch application rolled back: /);
  pull.push();
  expect(await run('pr_patch_accept', outdated)).toMatch(/^Error: Pull request head changed/);
  // The conflict has closed the proposal, so a second attempt is refused for its status and no
  // longer for the head.
  expect(await run('pr_patch_accept', outdated)).toBe('Error: patch proposal is missing or no longer pending');
  const statuses = await view.inBackEnd(({ db }) =>
    db.getDb().prepare('SELECT status FROM pr_patch_proposals ORDER BY rowid').pluck().all(),
  );
  expect(statuses).toEqual(['error', 'conflict']);
  // Reads the whole folder, so a leftover b.txt would show, as would a changed line ending in
  // a.txt.
  const after = readdirSync(view.workspace).map((name) => [name, readFileSync(join(view.workspace, name), 'utf8')]);
  expect(Object.fromEntries(after)).toEqual(before);
});
