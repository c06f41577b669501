/*
 * Runs the GitHub sign-in through the registered handlers, against a fake GitHub and real loopback
 * sockets. begin() catches the address meant for the browser, and the test then plays the browser
 * by fetching that address or the callback itself. The answer to the connect call stays pending
 * until a callback, a failure or the time limit settles it. Stored keys and settings are read
 * afterwards to see what a sign-in left behind. The last test exercises the session's state check
 * directly.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { github } from '#bridge';
import { getKey, readSettings } from '#services/settings';
import { useDatabase } from '#tests/database';
import { CLIENT, TOKEN, useGitHub } from '#tests/github';
import { createOAuthSession } from '../../oauth/session';
import { KEYCHAIN } from '../connection/token';
import { registerGitHubHandlers } from '../handlers';

const desktop = useDatabase();
const hub = await useGitHub();
beforeEach(async () => {
  registerGitHubHandlers();
  // The blanks around the client id put saveOAuthClient's trimming in the path of the sign-ins
  // below.
  await desktop.call(github.saveOAuthClient, { ...CLIENT, clientId: ` ${CLIENT.clientId}\n` });
});

/** Starts a sign-in, and waits until the browser is sent to GitHub. */
async function begin() {
  // The spy has to be in place before the connect call, which opens the browser on its way.
  const opened = new Promise<string>((resolve) =>
    vi.spyOn(desktop.opener, 'url').mockImplementation(async (url) => resolve(url)),
  );
  const answer = desktop.ask(github.connect);
  const authorize = new URL(await opened);
  // The pending answer travels inside an object. Returned by itself, it would be awaited by this
  // async function, and the test could never send the callback that settles it.
  return { answer, authorize, callback: new URL(authorize.searchParams.get('redirect_uri')!) };
}

async function heldPort(): Promise<number> {
  // Port 0 makes the system pick a free port, which stays occupied until the test is over.
  const server = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

test('a sign-in passes a port that is taken, outlasts stray requests, and stores the token', async () => {
  const held = await heldPort();
  // The first port fails with EADDRINUSE and the loop moves on to 0, so the callback address must
  // carry the port the system really assigned.
  vi.stubEnv('OSKAVEL_GITHUB_CALLBACK_PORTS', `${held},0`);
  const { answer, authorize, callback } = await begin();
  expect(callback.hostname).toBe('127.0.0.1');
  expect(Number(callback.port)).not.toBe(held);
  for (const path of ['/favicon.ico', '//']) {
    const stray = await fetch(callback.origin + path);
    expect([stray.status, await stray.text()]).toEqual([400, 'Missing authorization code']);
  }

  // fetch follows the redirect from the authorize page to the callback, so this text comes from
  // the callback server.
  expect(await (await fetch(authorize)).text()).toMatch(/Oskavel connected to GitHub\..*You can close this tab\./);
  expect(await answer).toEqual({ success: true, data: { login: 'octo', scopes: ['read:user', 'repo'] } });
  expect([getKey(KEYCHAIN.accessToken), readSettings().githubMode]).toEqual([TOKEN, 'oauth']);
  // Only the fake GitHub and the held port still listen.
  await expect.poll(() => process.getActiveResourcesInfo().filter((kind) => kind === 'TCPServerWrap')).toHaveLength(2);
});

// The first row fails on the state, and in the second the error outweighs the code beside it. The
// third has the right state, so the browser gets its 200 before the token exchange fails.
test.each([
  ['?code=the-code&state=wrong', 400, 'OAuth state mismatch — possible CSRF attempt or stale callback'],
  ['?code=the-code&error=access_denied', 200, 'OAuth denied: access_denied'],
  [
    '?code=stale&state=STATE',
    200,
    'GitHub token exchange failed: incorrect_client_credentials — The client_id or client_secret is incorrect.',
  ],
])('the callback %s ends the sign-in, and nothing is stored', async (query, status, error) => {
  const { answer, authorize, callback } = await begin();
  expect((await fetch(callback + query.replace('STATE', authorize.searchParams.get('state')!))).status).toBe(status);
  expect(await answer).toEqual({ success: false, error });
  expect([getKey(KEYCHAIN.accessToken), readSettings().githubMode]).toEqual([null, undefined]);
});

test('a sign-in that nobody completes ends after two minutes', async () => {
  // Only the timeout functions are faked, so the other timers keep their real behaviour. begin()
  // must finish first, because the clock can only expire a limit that is already running.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { answer } = await begin();
  vi.advanceTimersByTime(120_000);
  expect(await answer).toMatchObject({ error: 'GitHub OAuth timeout — no callback received within 2 minutes' });
});

test('a sign-in that cannot begin says why', async () => {
  const connect = () => desktop.call(github.connect);
  desktop.opener.failure = 'no browser';
  await expect(connect()).rejects.toThrow('Failed to open browser for GitHub OAuth: no browser');
  const held = await heldPort();
  vi.stubEnv('OSKAVEL_GITHUB_CALLBACK_PORTS', `${held}`);
  await expect(connect()).rejects.toThrow(`All OAuth callback ports unavailable (:${held} in use).`);
  vi.stubEnv('OSKAVEL_GITHUB_CALLBACK_PORTS', undefined);
  // A blank secret is trimmed to nothing, which counts as not configured. With the variable unset,
  // the message names the first default port, 9876.
  await desktop.call(github.saveOAuthClient, { ...CLIENT, clientSecret: ' ' });
  await expect(connect()).rejects.toThrow(
    `${hub.origin}/settings/developers, set the callback URL to http://127.0.0.1:9876/callback,`,
  );
});

test('a state is accepted once, and wrong ones do not use it up', () => {
  const { state, verify } = createOAuthSession();
  // The four wrong values come first to show that they leave the state usable. It then passes once
  // and fails when repeated. The accented string has 32 characters but 64 bytes in UTF-8, so its
  // two lengths differ.
  expect([null, '', 'é'.repeat(32), 'x'.repeat(32), state, state].map(verify)).toEqual([
    false,
    false,
    false,
    false,
    true,
    false,
  ]);
});
