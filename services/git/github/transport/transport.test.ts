/*
 * Tests the askpass script, pushing, cloning and the hints, using real git repositories and a fake
 * GitHub. A token is stored before each test, so the pushes are authenticated unless a test
 * disconnects first. The script is run as git would run it, with a prompt as its argument.
 * Branches on the remote show what a push really published.
 */
import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import { createRepository } from '#tests/git';
import { TOKEN, useGitHub } from '#tests/github';
import { disconnect, KEYCHAIN } from '../connection/token';
import { buildAuthenticatedEnv } from './askpass';
import { cloneRepository, resolveCloneTarget } from './clone';
import { friendlyAuthHint, pushBranch } from './push';

useDatabase();
const hub = await useGitHub();
beforeEach(() => setKey(KEYCHAIN.accessToken, TOKEN));

const APP = { owner: 'octo', repo: 'app' };
const push = (cwd: string, branch = 'main') => pushBranch({ ...APP, cwd, branch });

test('the script answers for GitHub alone, and is written again when it is gone', () => {
  vi.stubEnv('OSKAVEL_GITHUB_WEB', undefined);
  // Two inherited entries occupy the numbers 0 and 1, so the added one gets number 2 and the count
  // becomes 3.
  vi.stubEnv('GIT_CONFIG_COUNT', '2');
  // The first call writes the script and remembers that. Deleting the file shows that the next
  // call checks the disk as well as its memory.
  rmSync(buildAuthenticatedEnv('').GIT_ASKPASS!);
  // A token that looks like a printf format must come out unchanged, which shows that the script
  // prints it as data.
  const env = buildAuthenticatedEnv('%s\\n');
  expect(env).toMatchObject({ GIT_CONFIG_COUNT: '3', GIT_CONFIG_KEY_2: 'credential.https://github.com.helper' });
  const ask = (what: string, address: string) =>
    `${execFileSync(env.GIT_ASKPASS!, [`${what} for '${address}': `], { env })}`;

  expect(ask('Username', 'https://github.com')).toBe('x-access-token\n');
  for (const ours of ['x-access-token@github.com', 'username@github.com/octo/app.git']) {
    expect(ask('Password', `https://${ours}`), ours).toBe('%s\\n\n');
  }
  // Each address mentions github.com somewhere, as a prefix, path, user name or quoted text, but
  // leads to another host.
  const hosts = [
    'github.com.evil.test',
    'evil.test/github.com',
    'github.com@evil.test',
    'github.com/@evil.test',
    'evil.test/x@github.com',
    "github.com': @evil.test",
  ];
  const plain = ['http://github.com', "http://me@evil.test/x for 'https://github.com"];
  for (const foreign of [...hosts.map((host) => `https://${host}`), ...plain]) {
    expect(ask('Password', foreign), foreign).toBe('\n');
  }
});

test('a push needs no origin, may fill an empty repository, and never brings a foreign history', async () => {
  const remote = hub.addRepository('octo/app');
  const [ours, foreign] = [createRepository({ 'a.txt': 'a' }), createRepository({ 'secret.txt': 's' })];
  // This folder has no origin, so the push falls back to the repository's address. The repository
  // is still empty, so the history check finds nothing to object to.
  expect(await push(ours.root)).toMatchObject({ pushed: true, usedFallback: false });

  // A branch name the remote lacks rules out a non-fast-forward refusal, so only the history check
  // can stop this push.
  foreign.git('branch', 'other');
  const authHint = "This folder's history does not belong to octo/app. Nothing was pushed.";
  expect(await push(foreign.root, 'other')).toMatchObject({ pushed: false, authHint });
  // The 502 makes the comparison itself fail, and the push must still be held back. Calling mend
  // ends the failure.
  const mend = hub.fail(/git\/commits/, 502);
  expect((await push(foreign.root, 'other')).authHint).toContain('could not be compared');
  expect(remote.git('branch', '--format=%(refname:short)')).toBe('main');
  mend();

  ours.commit({ 'a.txt': 'b' });
  await push(ours.root);
  // Amending the second commit leaves the first one alone. The history check therefore passes, and
  // it is git that refuses the push.
  ours.git('commit', '--amend', '-m', 'Other');
  expect((await push(ours.root)).authHint).toContain('Push rejected (non-fast-forward).');
  await expect(push(ours.root, '-x')).rejects.toThrow('Invalid branch name');
});

test('without a token git is on its own', async () => {
  const remote = hub.addRepository('octo/app');
  const { root, git } = createRepository({ 'a.txt': 'a' });
  disconnect();
  // Askpass programs from the surrounding environment could otherwise answer git's prompt or open
  // a window.
  for (const name of ['GIT_ASKPASS', 'SSH_ASKPASS']) vi.stubEnv(name, undefined);
  git('remote', 'add', 'origin', remote.record.clone_url);
  expect((await push(root)).authHint).toContain('Push failed: no GitHub credentials.');
  await expect(cloneRepository({ ...APP, targetDir: `${root}/clone` })).rejects.toThrow('could not read Username');
  // A folder as origin needs no credentials, so the same push now succeeds without a token.
  git('remote', 'set-url', 'origin', remote.folder());
  expect(await push(root)).toMatchObject({ pushed: true, usedFallback: true });
});

// The second row has 403 in its branch name and must still get the non-fast-forward hint. The last
// has it too, and gets none.
test.each([
  ['The requested URL returned error: 403', 'GitHub rejected the credentials'],
  ['! [rejected] fix-403 -> fix-403 (fetch first)', 'non-fast-forward'],
  [
    '! [remote rejected] x -> x (refusing to allow an OAuth App to update workflow `ci.yml` without `workflow` scope)',
    'workflow files',
  ],
  ['error: src refspec fix-403 does not match any', 'no hint'],
])('the hint for "%s"', (stderr, hint) => {
  expect(friendlyAuthHint(stderr, 'oauth') ?? 'no hint').toContain(hint);
});

test('the target of a clone is the chosen folder only when it has the name, and a root stays a root', () => {
  // The four bases cover a parent folder, a folder that already has the name, one whose name
  // merely ends in it, and the root, whose basename is empty.
  const targets = ['/code/repos/', '/code/app/', '/code/myapp', '/'].map((base) =>
    resolveCloneTarget(base, 'app', posix),
  );
  expect(targets).toEqual(['/code/repos/app', '/code/app', '/code/myapp/app', '/app']);
  expect(resolveCloneTarget('C:\\', 'app', win32)).toBe('C:\\app');
  expect(() => resolveCloneTarget('/work', '../x')).toThrow('Invalid repoName: ../x');
});
