import { once } from 'node:events';
import { createServer, type IncomingMessage, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket } from 'ws';
import { app } from '#bridge';
import { launchBackEnd, launchProgram } from '#tests/running';

test('the server answers only the right host, origin and cookie, and a key only once', async () => {
  const address = new URL(await (await launchBackEnd()).nextAddress());
  const { host, origin, port } = address;
  const fetchAs = async (path: string, headers: Record<string, string>, method = 'GET'): Promise<IncomingMessage> =>
    (await once(request({ host: '127.0.0.1', port, path, headers, method }).end(), 'response'))[0].resume();
  const socketOpens = (headers: Record<string, string>, mark = 'ours') =>
    once(new WebSocket(`ws://127.0.0.1:${port}/socket?${mark}`, { headers }), 'open').then(Boolean, () => false);

  expect((await fetchAs(`/${address.search}`, { host: `localhost:${port}` })).statusCode).toBe(403);
  const traded = await fetchAs(`/${address.search}`, { host });
  const setCookie = traded.headers['set-cookie']![0]!;
  expect(setCookie).toMatch(/=[0-9a-f]{64}; Path=\/; HttpOnly; SameSite=Strict$/);
  const cookie = setCookie.split(';')[0]!;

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

  expect(await socketOpens({ host, origin })).toBe(false);
  expect(await socketOpens({ host, cookie })).toBe(false);
  expect(await socketOpens({ host, cookie, origin: 'http://oskavel.localhost:1' })).toBe(false);
  expect(await socketOpens({ host: `127.0.0.1:${port}`, cookie, origin })).toBe(false);
  expect(await socketOpens({ host, cookie, origin })).toBe(true);
  // Another local server that the browser has sent the cookie to can forge every header, but not the page's mark.
  expect(await socketOpens({ host, cookie, origin }, 'guessed')).toBe(false);
  expect(await socketOpens({ host, cookie, origin })).toBe(true);
  expect((await fetchAs('/upload?guessed', { host, cookie, origin }, 'POST')).statusCode).toBe(403);
  expect((await fetchAs('/upload?ours', { host, cookie, origin }, 'POST')).statusCode).toBe(200);
});

test('a page on another port gets nothing, though the browser sends the cookie for it', async () => {
  const { page, call, userData } = await launchProgram();
  const hostile = createServer((_, response) => response.end('hostile')).listen(0, '127.0.0.1');
  onTestFinished(() => void hostile.close());
  await once(hostile, 'listening');
  const other = await page.context().newPage();
  await other.goto(`http://oskavel.localhost:${(hostile.address() as AddressInfo).port}/`);

  const outcomes = await other.evaluate((host) => {
    const outcome = (target: EventTarget, success: string) =>
      new Promise((resolve) => {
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

  expect(outcomes).toEqual(['error', 'error', 'error', 'load']);
  expect(await other.frames()[1]!.evaluate(() => location.protocol)).toBe('chrome-error:');
  expect(await call(app.getDataDir)).toMatchObject({ userData });
});
