/*
 * Plays both sign-ins through, the hosted one against a test server and the Google one against a
 * mocked token endpoint. The tests take the place of the browser: they pick up the page that was
 * opened and visit the callback themselves. Callback ports are replaced by socket files in a fresh
 * folder for each test, so `visit` must be used to reach them.
 */
import { readFileSync } from 'node:fs';
import { get, Server } from 'node:http';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { mcp } from '#bridge';
import { listEvents } from '#services/event-log';
import { getKey, getKeysPath, setKey } from '#services/settings';
import { type HostedServer, writeServerList } from '#tests/mcp';
import { tempFolder } from '#tests/temp';
import { hostedServer, until, useManager, view, work } from '../fixtures/manager';
import { mcpManager } from '../manager/manager';
import { redactMcpAuthError } from './status';

const { desktop, start } = useManager();
let sockets: string;

// Other tests may hold the callbacks' fixed ports. A socket file for each port is just as exclusive.
beforeEach(() => {
  sockets = tempFolder();
  // Taken before the spy is set, as the mock would otherwise call itself.
  const listen = Server.prototype.listen as (...args: unknown[]) => Server;
  vi.spyOn(Server.prototype, 'listen').mockImplementation(function (this: Server, port: unknown, host: unknown) {
    // Port 0 still gets a free port from the system. Any other port number becomes a file name, so
    // a second listener on it fails.
    return port === 0 ? listen.call(this, port, host) : listen.call(this, join(sockets, `${port}`));
  });
});

/** The browser's return to a callback. Answers the HTTP status. */
function visit(address: string): Promise<number | undefined> {
  const { port, pathname, search } = new URL(address);
  return new Promise((resolve, reject) => {
    const options = { socketPath: join(sockets, port), path: pathname + search };
    get(options, (response) => resolve(response.resume().statusCode)).on('error', reject);
  });
}

async function nextOpenedPage(): Promise<URL> {
  await until(() => desktop.opener.opened.length > 0);
  // `shift` takes the page out, so the next call waits for a new one.
  return new URL(desktop.opener.opened.shift()!);
}

test('credentials are scrubbed out of an error', () => {
  expect(redactMcpAuthError('bearer abc at /cb?CODE=1&state=2')).toBe(
    'Bearer [REDACTED] at /cb?CODE=[REDACTED]&state=2',
  );
});

describe('a hosted server', () => {
  let server: HostedServer;
  beforeEach(async () => {
    server = await hostedServer({}, 'oauth');
    await start(server.entry('x'));
  });

  async function reauthorize() {
    desktop.dialogs.answers.push(1);
    const answer = desktop.ask(mcp.reauthorize, 'x');
    const page = await nextOpenedPage();
    // The redirect is not followed, so that the test chooses when, and whether, the callback is
    // visited.
    const callback = (await fetch(page, { redirect: 'manual' })).headers.get('location')!;
    return { answer, query: page.searchParams, callback };
  }

  async function signIn() {
    const { answer, callback } = await reauthorize();
    await visit(callback);
    return answer;
  }

  test('is signed in to through the browser, and its token shows nowhere', async () => {
    expect(view('x')).toMatchObject({ status: 'disconnected', authStatus: 'authorization-required' });
    const { answer, query, callback } = await reauthorize();
    expect(Object.fromEntries(query)).toMatchObject({
      code_challenge_method: 'S256',
      redirect_uri: 'http://127.0.0.1:9877/mcp/oauth/callback',
    });
    // A reconnect while the user is in the browser must not end the sign-in.
    await desktop.call(mcp.reconnect, 'x');
    // A wrong path is answered with 404 and leaves the listener waiting for the real callback.
    expect([await visit('http://127.0.0.1:9877/other'), await visit(callback)]).toEqual([404, 200]);
    expect(await answer).toEqual({ success: true, data: { serverId: 'x', status: 'connected' } });
    await work('x');

    const [token] = server.authorization.tokens;
    expect(getKey('mcp-oauth:x:tokens')).toContain(token);
    // The key file is read as raw text, so this also fails if the token stands there in the clear.
    expect(JSON.stringify([desktop.pushed, listEvents({}), readFileSync(getKeysPath(), 'utf8')])).not.toContain(token);
    // The first callback used the state up, so this is refused before the code is looked at.
    const again = mcpManager.completeHostedAuthorization('x', { code: 'any', state: query.get('state')! });
    await expect(again).rejects.toThrow('MCP OAuth callback state mismatch');

    server.authorization.tokens.clear();
    await expect(work('x')).rejects.toThrow();
    expect(view('x')).toMatchObject({ status: 'error', authStatus: 'expired' });
  });

  test('without a keyring, it waits for a sign-in as well', async () => {
    desktop.secrets.unlocked = false;
    mcpManager.addServerIfMissing(server.entry('y'));
    await mcpManager.connect('y');
    expect(view('y')).toMatchObject({ status: 'disconnected', authStatus: 'authorization-required' });
  });

  test('a second sign-in ends the first, and a forged callback ends the second', async () => {
    const [first, second] = [await reauthorize(), await reauthorize()];
    expect(await first.answer).toMatchObject({ error: 'Hosted MCP authorization cancelled by user.' });
    // This callback carries a state that the second sign-in has replaced, so it serves as the
    // forged one.
    await visit(first.callback);
    expect(await second.answer).toMatchObject({ error: 'MCP OAuth callback state mismatch' });
    expect(await signIn()).toMatchObject({ success: true });
  });

  test('a registration that the server has purged is made anew after a denial or a time-out', async () => {
    // The server forgets its clients while the registration stays in the key store. The denial
    // must remove it, or the next sign-in would fail alike.
    server.authorization.clients.clear();
    expect(await signIn()).toMatchObject({ error: 'Hosted MCP OAuth denied: invalid_client' });
    const { answer } = await reauthorize();
    server.authorization.clients.clear();
    vi.advanceTimersByTime(300_000);
    expect(await answer).toMatchObject({ error: expect.stringContaining('no callback received within 5 minutes') });
    expect(await signIn()).toMatchObject({ success: true });
  });

  test('its token does not follow the entry to another address', async () => {
    await signIn();
    // This server has its own address, so its origin differs, while the id `x` and thus the key
    // names stay the same.
    const other = await hostedServer({}, 'oauth');
    writeServerList(desktop.userData, [other.entry('x')]);
    await desktop.call(mcp.reconnect, 'x');
    expect(other.requests).toEqual([{ method: 'initialize', token: undefined }]);
  });
});

describe('Google', () => {
  const MINUTE_MS = 60_000;
  let tokenRequests: Record<string, string>[];
  const expiresIn = (ms: number) => setKey('google-token-expiry', String(Date.now() + ms));

  beforeEach(() => {
    tokenRequests = [];
    const realFetch = fetch;
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, init) => {
      if (new URL(String(url)).hostname === '127.0.0.1') return realFetch(url, init);
      expect(url).toBe('https://oauth2.googleapis.com/token');
      tokenRequests.push(Object.fromEntries(init!.body as URLSearchParams));
      // Brings no refresh token, which the last test relies on. The number in the token tells how
      // many requests there have been.
      return Response.json({ access_token: `new-${tokenRequests.length}`, expires_in: 3600 });
    });
    // Each key holds its own short name, so the stored access token reads `access-token`.
    for (const name of ['client-id', 'client-secret', 'access-token', 'refresh-token']) setKey(`google-${name}`, name);
  });

  test('the token goes only to an accepted host, and is refreshed when it is about to expire', async () => {
    const server = await hostedServer({}, 'google-oauth');
    // `splice(0)` empties the log, so each call gives the tokens sent since the last one, without
    // repeats.
    const tokensSent = () => [...new Set(server.requests.splice(0).map(({ token }) => token))];
    // A refresh is due from five minutes before expiry: six minutes leave the stored token in use,
    // the four further down bring `new-1`.
    expiresIn(6 * MINUTE_MS);
    await start(server.entry('mail', 'sse'), { ...server.entry('clear'), url: 'http://a.test/mcp' });
    expect(view('clear').error).toBe('The Google token is only sent over https.');
    // The empty list shows that no request at all went out before the host was approved.
    expect([view('mail').error, tokensSent()]).toEqual(['Not approved. Press Reconnect to review the host.', []]);
    const foreign = { id: 'foreign', url: 'https://a.test/mcp', auth: 'google-oauth' };
    await expect(desktop.call(mcp.addServer, foreign)).rejects.toThrow('a.test was not approved');

    desktop.dialogs.answers.push(1);
    await desktop.call(mcp.reconnect, 'mail');
    expect(tokensSent()).toEqual(['access-token']);
    expiresIn(4 * MINUTE_MS);
    await desktop.call(mcp.reconnect, 'mail');
    expect(tokensSent()).toEqual(['new-1']);
    expiresIn(-1);
    // Two calls at once share one refresh. With one each, a token `new-3` would have been
    // requested.
    await Promise.all([work('mail'), work('mail')]);
    expect(server.requests).toEqual(Array(2).fill({ method: 'tools/call', token: 'new-2' }));
  });

  test('the sign-in waits for the real callback, and keeps a refresh token that is not replaced', async () => {
    const answer = desktop.ask(mcp.setupGoogleOAuth);
    const { redirect_uri, state } = Object.fromEntries((await nextOpenedPage()).searchParams);
    // The first setup is still waiting, so a second one cannot start its own callback server.
    await expect(desktop.call(mcp.setupGoogleOAuth)).rejects.toThrow('Failed to start OAuth server');
    // A stray request gets 400 and does not end the sign-in, so the real callback after it still
    // succeeds.
    expect([await visit(`${redirect_uri}/icon`), await visit(`${redirect_uri}?code=c&state=${state}`)]).toEqual([
      400, 200,
    ]);
    expect(await answer).toMatchObject({ success: true });
    expect(tokenRequests).toMatchObject([{ code: 'c', redirect_uri, grant_type: 'authorization_code' }]);
    expect([getKey('google-access-token'), getKey('google-refresh-token')]).toEqual(['new-1', 'refresh-token']);
  });
});
