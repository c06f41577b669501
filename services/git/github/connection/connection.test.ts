import { delimiter } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { type GitHubMode, github } from '#bridge';
import { hasKey, setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import { TOKEN, useGitHub } from '#tests/github';
import { tempFolder, writeFiles } from '#tests/temp';
import { registerGitHubHandlers } from '../handlers';
import { KEYCHAIN } from './token';

const desktop = useDatabase();
const hub = await useGitHub();
beforeEach(registerGitHubHandlers);

const status = () => desktop.call(github.status);

test('the status shows the account, with a picture that is fetched once and without the token', async () => {
  // A busy machine must not run into the picture's time limit.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal);
  expect(await status()).toMatchObject({ connected: false, mode: 'none', reason: 'Not connected' });
  setKey(KEYCHAIN.accessToken, TOKEN);
  // A picture that can't be had leaves the account connected. The failure is not remembered, so
  // the next status tries again.
  const mend = hub.fail(/avatar/, 404);
  expect(await status()).toMatchObject({ connected: true, avatarUrl: null });
  mend();
  await status();
  expect(await status()).toEqual({
    ...{ connected: true, mode: 'oauth', login: 'octo', scopes: ['read:user', 'repo'], installationId: null },
    avatarUrl: expect.stringMatching(/^data:image\/png;base64,iVBOR/),
  });
  // Three statuses were asked for while connected, but only two fetched the picture: the one that
  // failed and the one after it. The third took it from memory.
  const forPicture = hub.requests.filter(({ line }) => line.includes('avatar'));
  expect(forPicture.map(({ authorization }) => authorization)).toEqual([undefined, undefined]);

  await desktop.call(github.disconnect);
  // The probes above had stored the scopes, so their absence shows that the disconnect deleted
  // them along with the token.
  expect([hasKey(KEYCHAIN.accessToken), hasKey(KEYCHAIN.scopes), (await status()).mode]).toEqual([
    false,
    false,
    'none',
  ]);
  await expect(desktop.call(github.viewer)).rejects.toThrow('No GitHub token available — connect GitHub first.');
});

test.each([
  [401, 'Token rejected (401)'],
  [503, 'Probe failed (503)'],
  ['hang up', expect.stringContaining('Probe error: No answer from GitHub: ')],
] as const)('a probe that meets %s gives its reason, and alarms nobody', async (how, reason) => {
  setKey(KEYCHAIN.accessToken, TOKEN);
  hub.fail(/user/, how);
  expect(await status()).toMatchObject({ connected: false, login: null, reason });
  // The probe makes its own `fetch`, so that even a 401 does not get to `emitTokenRejected`.
  expect(desktop.received(github.onTokenRejected)).toEqual([]);
});

test('the token is not sent over plain http to another machine', async () => {
  setKey(KEYCHAIN.accessToken, TOKEN);
  // The host begins like the loopback address but is another name, so comparing only the beginning
  // would let it through.
  vi.stubEnv('OSKAVEL_GITHUB_API', 'http://127.0.0.1.evil.test');
  await expect(desktop.call(github.viewer)).rejects.toThrow('OSKAVEL_GITHUB_API must be an https address');
});

test('the gh tool supplies the token in its mode', async () => {
  const bin = tempFolder();
  // The folder goes in front, so that the script is found before an installed gh.
  vi.stubEnv('PATH', bin + delimiter + process.env.PATH);
  await expect(desktop.call(github.setMode, 'GH-CLI' as GitHubMode)).rejects.toThrow('Unknown mode: GH-CLI');
  await desktop.call(github.setMode, 'gh-cli');
  // The first script prints a word but exits with 1. The second exits with 0 but prints two lines,
  // and output with whitespace inside does not pass as a token.
  for (const script of ['echo signed-out; exit 1', `echo Updating gh; echo ${TOKEN}`]) {
    writeFiles(bin, { gh: `#!/bin/sh\n${script}` }, 0o755);
    expect((await status()).reason).toBe('gh-cli configured but no token available');
  }

  // The second argument tells `gh auth token` from `gh auth status`. The scopes go to stderr,
  // which `getScopes` searches as well as stdout.
  writeFiles(bin, {
    gh: `#!/bin/sh\nif [ $2 = token ]; then echo ${TOKEN}; else echo "- Token scopes: 'gist', 'repo'" >&2; fi`,
  });
  expect(await status()).toMatchObject({ connected: true, mode: 'gh-cli' });
  // After a refused probe the scopes are asked of the gh tool and not read from the answer's
  // header.
  hub.fail(/user/, 500);
  expect((await status()).scopes).toEqual(['gist', 'repo']);
  expect(hasKey(KEYCHAIN.accessToken)).toBe(false);
});

test('a rejected token is announced once a minute, and at once after a disconnect', async () => {
  // Only the clock is faked. Real timers go on, so that the requests can finish.
  vi.useFakeTimers({ toFake: ['Date'] });
  async function announcedAfter(ms: number): Promise<number> {
    vi.advanceTimersByTime(ms);
    setKey(KEYCHAIN.accessToken, 'revoked');
    // A disconnect stores the mode "none", which would win over the new token, so the mode is set
    // again each time.
    await desktop.call(github.setMode, 'oauth');
    await expect(desktop.call(github.viewer)).rejects.toThrow('GitHub rejected the token (401).');
    return desktop.received(github.onTokenRejected).length;
  }
  // The clock stands at 0, 10 and 61 seconds. The second rejection falls within the minute after
  // the first, the third comes 61 seconds after it and is told.
  expect([await announcedAfter(0), await announcedAfter(10_000), await announcedAfter(51_000)]).toEqual([1, 1, 2]);
  await desktop.call(github.disconnect);
  // No time has passed since the last announcement: it is the disconnect that reset the throttle.
  expect(await announcedAfter(0)).toBe(3);
});
