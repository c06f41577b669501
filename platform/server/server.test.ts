/*
 * Runs the real server over a fake desktop and talks to it through plain HTTP requests. `start`
 * gives each server a resources folder of its own and closes it when the test ends; `load` reduces
 * a reply to status, policy and body. Passing the same user data folder to several starts makes
 * them share the kept port.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createFakeDesktop } from '#tests/fakes/desktop';
import { tempFolder } from '#tests/temp';
import { createRequestTable } from '../requests';
import { startServer } from './index';
import { createMainPage } from './page';

async function start(userData = tempFolder()) {
  const { app } = createFakeDesktop(userData);
  app.paths.resources = tempFolder();
  const headerRules = new Map([['oskavel-artifact', { 'Content-Security-Policy': 'the policy' }]]);
  const server = await startServer({
    app,
    page: createMainPage(createRequestTable()),
    headerRules,
  });
  onTestFinished(server.close);
  return { server, resources: app.paths.resources };
}

async function load(address: string) {
  const { host, port, pathname, search } = new URL(address);
  // Connecting by number avoids looking up the random host name, which travels only in the Host
  // header that the server checks.
  const [response] = await once(
    get({ host: '127.0.0.1', port, path: pathname + search, headers: { host } }),
    'response',
  );
  return {
    status: response.statusCode,
    policy: response.headers['content-security-policy'],
    body: await text(response),
  };
}

test('a private origin serves its document and the vendor scripts, and nothing else', async () => {
  const { server, resources } = await start();
  mkdirSync(join(resources, 'vendor'));
  writeFileSync(join(resources, 'vendor', 'draw.js'), 'draw()');
  writeFileSync(join(resources, 'private.txt'), 'private');
  const { url, withdraw } = server.serveDocument(
    `<script src="file://${resources}/vendor/draw.js"> file:///etc/passwd`,
  );

  expect(await load(url)).toEqual({
    status: 200,
    policy: 'the policy',
    body: expect.stringContaining('<script src="/vendor/draw.js"> file:///etc/passwd'),
  });
  expect((await load(`${url}vendor/draw.js`)).body).toBe('draw()');
  // The escaped slash survives URL parsing, so the climb out of the folder is left for `sendFile`
  // to refuse.
  expect((await load(`${url}vendor/..%2fprivate.txt`)).status).toBe(404);
  expect((await load(`${url}bridge.js`)).body).toBe('');
  withdraw();
  expect((await load(url)).status).toBe(403);
});

test('an address is good for ten minutes', async () => {
  // Only the date is faked, so the network runs on real timers.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { server } = await start();
  const expired = vi.fn();
  server.onAddressExpired(expired);
  const address = server.issueAddress();
  // This lands exactly on the expiry moment, which `redeem` already counts as late.
  vi.advanceTimersByTime(10 * 60_000);
  expect((await load(address)).status).toBe(403);
  expect(expired).toHaveBeenCalledOnce();
});

test('a kept port that is taken is given up for one run only', async () => {
  const userData = tempFolder();
  const first = (await start(userData)).server;
  // The second start finds the port taken and uses a random one without rewriting `port.txt`, so
  // the third gets the first port back.
  expect((await start(userData)).server.origin).not.toBe(first.origin);
  first.close();
  expect((await start(userData)).server.origin).toBe(first.origin);
});
