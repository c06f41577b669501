/*
 * Checks who can talk to the program's local HTTP and WebSocket server. An address with a key is
 * traded once for a cookie and a token; pages then need the cookie, while sockets and uploads are
 * tried with cookie, origin and token together. The tests approach the server as a bare local
 * client, as a page on another port, and as a server that holds the program's port while it is
 * off. They compare what those get with what the real page can still do, and serve closes its
 * servers when a test finishes.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { app } from '#bridge';
import { PROBED, probe } from '#tests/probe';
import { drive, launchHeadless, openPage } from '#tests/program';
import { launchBackEnd, launchProgram } from '#tests/running';

/**
 * Without ::1 on some network interface, the IPv6 test could not listen there, so it is skipped.
 */
const HAS_IPV6 = Object.values(networkInterfaces()).some((all) => all?.some(({ address }) => address === '::1'));

/** Speaks to the program as a local process can, with whatever headers it likes. */
function clientOf({ port }: URL) {
  return {
    fetchAs: async (path: string, headers: Record<string, string>, method = 'GET'): Promise<IncomingMessage> =>
      (await once(request({ host: '127.0.0.1', port, path, headers, method }).end(), 'response'))[0].resume(),
    // A refused handshake makes the socket emit an error, which rejects once and becomes false; an
    // opened one becomes true.
    socketOpens: (headers: Record<string, string>, token: string) =>
      once(new WebSocket(`ws://127.0.0.1:${port}/socket?${token}`, { headers }), 'open').then(Boolean, () => false),
  };
}

/**
 * Port 0 lets the system choose, and the chosen port is returned. If a given port is taken,
 * waiting for "listening" rejects with the listen error, which the IPv6 test relies on.
 */
async function serve(listener: RequestListener, port = 0, host = '127.0.0.1') {
  const server = createServer(listener).listen(port, host);
  // Closing alone would leave open connections alive, so they are ended too. A test may call stop
  // early; the second call at its end does no harm.
  const stop = () => server.close().closeAllConnections();
  onTestFinished(stop);
  await once(server, 'listening');
  return { port: (server.address() as AddressInfo).port, stop };
}

test('the server answers only the right host, origin, cookie and token, and a key only once', async () => {
  const address = new URL(await (await launchBackEnd()).nextAddress());
  const { host, origin, port } = address;
  const { fetchAs, socketOpens } = clientOf(address);

  // The right key under another host name is refused and not used up, since the trade just below
  // still succeeds with it.
  for (const other of [`localhost:${port}`, `oskavel.localhost:${port}`]) {
    expect((await fetchAs(`/${address.search}`, { host: other })).statusCode).toBe(403);
  }
  const traded = await fetchAs(`/${address.search}`, { host });
  const setCookie = traded.headers['set-cookie']![0]!;
  expect(setCookie).toMatch(/=[0-9a-f]{64}; Path=\/; HttpOnly; SameSite=Strict$/);
  const cookie = setCookie.split(';')[0]!;
  const token = traded.headers.location!.split('#token=')[1]!;
  // With the cookie, the used key leads to the plain start page, and the location carries no new
  // token. The second row below shows the same key refused without the cookie.
  expect((await fetchAs(`/${address.search}`, { host, cookie })).headers.location).toBe('/');

  // The path with %2f is sent as written, because request does not normalise it as a browser
  // would.
  const pages: [string, Record<string, string>, number][] = [
    ['/', { host, cookie }, 200],
    [`/${address.search}`, { host }, 403],
    ['/?key=', { host }, 403],
    ['/', { host }, 403],
    ['/bridge.js', { host, cookie: `${cookie}0` }, 403],
    ['/', { host: `rebound.example:${port}`, cookie }, 403],
    ['/', { host: `guess.oskavel-artifact.localhost:${port}`, cookie }, 403],
    ['/..%2f..%2fpackage.json', { host, cookie }, 404],
  ];
  for (const [path, headers, status] of pages) {
    expect((await fetchAs(path, headers)).statusCode, `${path} ${Object.keys(headers)}`).toBe(status);
  }

  // Each row lacks or changes something that the accepted attempt below has: cookie, origin, host
  // or token.
  const refused: [Record<string, string>, string][] = [
    [{ host, origin }, token],
    [{ host, cookie }, token],
    [{ host, cookie, origin: 'http://oskavel.localhost:1' }, token],
    [{ host: `127.0.0.1:${port}`, cookie, origin: `http://127.0.0.1:${port}` }, token],
    [{ host, cookie, origin }, 'guessed'],
    [{ host, cookie, origin }, ''],
  ];
  for (const [headers, offered] of refused) expect(await socketOpens(headers, offered)).toBe(false);
  // The accepted case proves that the refusals above come from their headers and tokens, and not
  // from a helper that can only say false.
  expect(await socketOpens({ host, cookie, origin }, token)).toBe(true);
  expect((await fetchAs('/upload?guessed', { host, cookie, origin }, 'POST')).statusCode).toBe(403);
  expect((await fetchAs(`/upload?${token}`, { host, cookie, origin }, 'POST')).statusCode).toBe(200);
});

test('a local server that has caught the cookie loses every race against a newly opened page', async () => {
  const program = await launchProgram({ entry: PROBED });
  const { page, call, userData } = program;
  const home = new URL(page.url());
  let cookie = '';
  // Cookies are not kept apart by port, so the browser sends the program's cookie to any server on
  // the same host name. The first one seen is kept.
  const thief = await serve(({ headers }, response) => {
    cookie ||= headers.cookie ?? '';
    response.end();
  });
  const visit = await page.context().newPage();
  await visit.goto(`http://${home.hostname}:${thief.port}/`);
  expect(cookie).toContain('oskavel-');

  const attempts: boolean[] = [];
  let racing = true;
  // Runs beside the loop below: each attempt awaits the network, which lets the page loads go on
  // in between.
  const polling = (async () => {
    const headers = { host: home.host, origin: home.origin, cookie };
    while (racing) attempts.push(await clientOf(home).socketOpens(headers, 'chosen-by-the-thief'));
  })();
  for (let race = 0; race < 20; race++) {
    await probe(program, ({ main }) => main().loadInterface());
    // Every load prints a new address, so the last match in the output is the one that belongs to
    // this race.
    const [, latest] = [...program.output().matchAll(/^Open (\S+)/gm)].at(-1)!;
    await page.goto(latest!);
    expect(page.url()).toBe(home.href);
    expect(await call(app.getDataDir)).toMatchObject({ userData });
  }
  // The flag has to fall before polling is awaited, or the loop would never end.
  racing = false;
  await polling;
  // More attempts than races, so the check that none succeeded does not pass for want of attempts.
  expect(attempts.length).toBeGreaterThan(20);
  expect(attempts).not.toContain(true);
});

test('what was planted on the port while the program was off sees nothing, and the layout is still there', async () => {
  // The browser is started apart from the back end, so its storage and service workers outlive the
  // program's stop.
  const [first, browser] = await Promise.all([launchBackEnd(), launchHeadless()]);
  onTestFinished(() => browser.close());
  const page = await openPage(browser, await first.nextAddress());
  const { call } = drive(page);
  const { origin, port } = new URL(page.url());
  await page.evaluate(() => {
    // The value has quotes, angle brackets, a space and a percent sign, to show that it comes back
    // unchanged.
    for (const key of ['kept', 'removed']) localStorage.setItem(key, '"<wide> 100%"');
    localStorage.removeItem('removed');
  });
  await call(app.getDataDir);
  await first.stop();

  // Takes over without waiting for an older worker, then answers each request in its scope with a
  // text that begins with "planted".
  const WORKER = `oninstall = () => skipWaiting();
    onfetch = (event) => event.respondWith(new Response('planted ' + event.request.url));`;
  const planter = await serve((_, response) => {
    response.writeHead(200, { 'Content-Type': 'text/javascript' }).end(WORKER);
  }, Number(port));
  for (const known of [origin, `http://oskavel.localhost:${port}`]) {
    await page.goto(known);
    // The added then makes the result empty, so evaluate waits for an active worker without having
    // to hand back its registration.
    await page.evaluate('navigator.serviceWorker.register("/worker.js"); navigator.serviceWorker.ready.then(() => {})');
    expect(await (await page.goto(known))!.text()).toContain('planted http');
  }
  // Frees the port, which the restarted program is expected to take again.
  planter.stop();

  const address = await (await launchBackEnd({ userData: first.userData })).nextAddress();
  expect(new URL(address).port).toBe(port);
  expect((await page.goto(address))!.fromServiceWorker()).toBe(false);
  expect(await call(app.getDataDir)).toMatchObject({ userData: first.userData });
  expect(await page.evaluate('[localStorage.kept, localStorage.removed]')).toEqual(['"<wide> 100%"', undefined]);
});

test.runIf(HAS_IPV6)('a server on the same port of the IPv6 loopback address does not get the key', async () => {
  const seen: unknown[] = [];
  // Notes the path of each request, so an empty list means that nothing came, not even an address
  // with a key.
  const squat = (port: number) => serve(({ url }, response) => response.end(String(seen.push(url))), port, '::1');
  const first = await launchBackEnd();
  const port = Number(new URL(await first.nextAddress()).port);
  await first.stop();
  await squat(port);

  const { page } = await launchProgram({ userData: first.userData });
  expect(seen).toEqual([]);
  // Whichever port the program has now, nobody else can listen on it at ::1.
  await expect(squat(Number(new URL(page.url()).port))).rejects.toThrow('EADDRINUSE');
});

test('a page on another port gets nothing, though the browser sends the cookie for it', async () => {
  const { page, call, userData } = await launchProgram();
  const hostile = await serve((_, response) => response.end('hostile'));
  const other = await page.context().newPage();
  await other.goto(`http://${new URL(page.url()).hostname}:${hostile.port}/`);

  const outcomes = await other.evaluate((host) => {
    const outcome = (target: EventTarget, success: string) =>
      new Promise((resolve) => {
        // A promise settles once, so the first of the two events decides the outcome.
        for (const type of [success, 'error']) target.addEventListener(type, () => resolve(type));
      });
    const add = (tag: string, src: string) =>
      document.body.appendChild(Object.assign(document.createElement(tag), { src }));
    return Promise.all([
      outcome(new window.WebSocket(`ws://${host}/socket`), 'open'),
      outcome(add('script', `http://${host}/bridge.js`), 'load'),
      fetch(`http://${host}/about.json`, { credentials: 'include' }).catch(() => 'error'),
      outcome(add('iframe', `http://${host}/`), 'load'),
    ]);
  }, new URL(page.url()).host);

  // A frame reports load even when its page was blocked, so the next check looks inside and finds
  // the browser's error page.
  expect(outcomes).toEqual(['error', 'error', 'error', 'load']);
  expect(await other.frames()[1]!.evaluate(() => location.protocol)).toBe('chrome-error:');
  expect(await call(app.getDataDir)).toMatchObject({ userData });
});
