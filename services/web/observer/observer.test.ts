import { afterAll, beforeEach, expect, test } from 'vitest';
import { browser } from '#bridge';
import { patchSettings } from '#services/settings';
import { DEAD_ADDRESS, startSite } from '#tests/site';
import { useViewBrowser } from '#tests/view-browser';
import { registerBrowserHandlers } from '../browser-channels';
import { setBrowserDeveloperSitePolicy } from '../sessions/site-policy';
import { type BrowserTab, newTab } from '../tabs/tabs';
import { observeConsole, observeNetwork, readNetworkBody } from './observer';

const desktop = useViewBrowser();
const bank = await startSite({
  '/': `<script>console.log('bank'); fetch('/balance'); onpagehide = () => console.log('bank leaves')</script>`,
});
const site = await startSite({
  '/': `<script>console.log('site')</script>`,
  '/to-bank': (_, response) => response.writeHead(302, { Location: bank.origin }).end(),
  '/login': (_, response) => response.writeHead(302, { Location: '/home' }).end(),
  '/home': (_, response) => response.end(`${' '.repeat(240)}eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.c2lnbmF0dXJl`),
  '/wordy': (_, response) => response.writeHead(200, 'y'.repeat(50_000)).end(),
  '/image': (_, response) => response.writeHead(404, { 'Content-Type': 'image/png' }).end('x'),
});
afterAll(site.close);
afterAll(bank.close);

let tab: BrowserTab;
beforeEach(async () => {
  registerBrowserHandlers();
  patchSettings({ browserDeveloperModeEnabled: true });
  setBrowserDeveloperSitePolicy(site.origin, 'allow');
  tab = await newTab(site.origin);
  await desktop.call(browser.developerAttach, {});
});

const run = (script: string) => tab.view.run(script, { userGesture: false, timeoutMs: 30_000 });
const lines = async (filter = {}) => (await observeConsole(filter)).entries.map(({ text }) => text);
const requests = async (filter = {}) =>
  (await observeNetwork(filter)).entries
    .map(({ url, status }) => `${status} ${url.replace(site.origin, '')}`)
    .filter((request) => !request.endsWith('favicon.ico'));

test('the console is captured, filtered, paged and bounded', async () => {
  await run(`console.info('a', 1, {}); console.assert(false, 'b'); setTimeout(() => { throw new Error('C') })`);
  await expect.poll(lines).toEqual(['site', 'a 1 Object', 'b', expect.stringContaining('Error: C')]);
  expect(await lines({ level: 'error', source: 'console' })).toEqual(['b']);
  expect(await lines({ text: ' OBJECT ' })).toEqual(['a 1 Object']);
  expect(await lines({ navigation_id: 1 })).toEqual([]);

  const first = await observeConsole({ limit: 3 });
  expect(first.entries[0]).toMatchObject({ url: `${site.origin}/`, line: 0, level: 'log' });
  expect(await observeConsole({ after_cursor: first.nextCursor! })).toMatchObject({ count: 1, nextCursor: null });
  await expect(lines({ after_cursor: 'tab-2:3' })).rejects.toThrow('Cursor does not belong to browser target tab-1');
  await expect(lines({ after_cursor: 'tab-1:1.5' })).rejects.toThrow('Invalid browser cursor');

  expect((await observeConsole({ action: 'clear' })).count).toBe(0);
  await run('for (let n = 0; n <= 500; n++) console.log(n)');
  await expect.poll(() => lines({ after_cursor: first.nextCursor, limit: 2 })).toEqual(['1', '2']);
  expect((await observeConsole({ limit: 999 })).count).toBe(200);
});

test('each step of a redirect has its own status, and a body is redacted before it is cut', async () => {
  await run(`(async () => {
    for (const url of ['/login', '/image', '${DEAD_ADDRESS}']) await fetch(url).then((answer) => answer.text(), () => {});
  })()`);
  await expect.poll(requests).toEqual(['302 /login', '200 /home', '404 /image', `undefined ${DEAD_ADDRESS}`]);
  expect(await requests({ status_min: 300, status_max: 399, method: 'get' })).toEqual(['302 /login']);
  expect(await requests({ mime_type: 'IMAGE/' })).toEqual(['404 /image']);
  const entry = async (url: string) => (await observeNetwork({ url })).entries[0]!;
  await expect.poll(() => entry(DEAD_ADDRESS)).toMatchObject({ failed: true, cancelled: false });
  await expect.poll(() => entry('/home')).toHaveProperty('finishedAt');

  const body = async (url: string) => readNetworkBody({ request_id: (await entry(url)).requestId, max_bytes: 10 });
  expect(await body('/login')).toMatchObject({ url: `${site.origin}/home`, body: `${' '.repeat(240)}[REDACTED]` });
  await expect(body('/image')).rejects.toThrow('Response body MIME type is not text-safe: image/png');
  await expect(body(DEAD_ADDRESS)).rejects.toThrow('not text-safe: unknown');
});

test('an entry stays small, whatever page and server put into it', async () => {
  await run(`fetch('/wordy', { method: 'm'.repeat(50_000), headers: { ['h'.repeat(50_000)]: '1' } })`);
  await run(`fetch('/wordy').then((answer) => answer.text())`);
  await expect.poll(() => requests({ url: 'wordy' })).toEqual(['400 /wordy', '200 /wordy']);
  for (const entry of (await observeNetwork({ url: 'wordy' })).entries) {
    expect(JSON.stringify(entry).length).toBeLessThan(10_000);
  }
});

test('nothing of a site that is not allowed is handed out, however the tab got there and back', async () => {
  const goThroughHistory = async (go: () => void, origin: string) => {
    go();
    await expect.poll(() => [tab.document?.url, tab.loading]).toEqual([`${origin}/`, false]);
  };
  await tab.view.load(`${site.origin}/to-bank`);
  await expect(lines()).rejects.toThrow(`is not trusted for ${bank.origin}`);
  await goThroughHistory(tab.view.goBack, site.origin);
  await goThroughHistory(tab.view.goForward, bank.origin);
  await tab.view.load(`${site.origin}/home`);

  expect(new Set(await lines())).toEqual(new Set(['site']));
  expect((await requests()).filter((request) => request !== '200 /')).toEqual(['302 /to-bank', '200 /home']);
  const { requestId } = (await observeNetwork({ url: 'to-bank' })).entries[0]!;
  await expect(readNetworkBody({ request_id: requestId })).rejects.toThrow(`Unknown request_id ${requestId}`);

  setBrowserDeveloperSitePolicy(bank.origin, 'allow');
  expect(await lines()).toContain('bank');
});

test('the panel clears, detaches and decides, and a recording ends with its session', async () => {
  const { call, ask } = desktop;
  const detached = { session: null, observation: null };
  const { evidence } = await call(browser.developerCapture, { annotations: [{ label: 'Here', x: 1, y: 2 }] });
  expect(await call(browser.developerSetEnabled, { enabled: 'true' as never })).toMatchObject({
    enabled: false,
    siteDecision: 'allow',
    evidence: [evidence],
    ...detached,
  });
  await call(browser.developerSetEnabled, { enabled: true });
  expect((await call(browser.developerAttach, {})).observation).toMatchObject({ consoleCount: 1 });
  expect(await call(browser.developerClear, {})).toMatchObject({ observation: { consoleCount: 0 }, evidence: [] });
  expect(await call(browser.developerDetach, {})).toMatchObject(detached);

  await call(browser.developerAttach, {});
  expect(await call(browser.developerSetSitePolicy, { decision: 'deny', origin: site.origin })).toMatchObject(detached);
  await tab.view.load(bank.origin);
  for (const origin of [site.origin, undefined as never]) {
    expect(await ask(browser.developerSetSitePolicy, { decision: 'allow', origin })).toEqual({
      success: false,
      error: 'The page has moved to another site.',
    });
  }
  expect(await call(browser.developerStatus, {})).toMatchObject({ origin: bank.origin, siteDecision: 'ask' });
  expect(await call(browser.developerStatus, { id: 'tab-9' })).toMatchObject({ tabId: null, siteDecision: 'deny' });
  await expect(call(browser.developerAttach, { id: 'tab-9' })).rejects.toThrow('Unknown browser tab tab-9');
});
