/*
 * Runs the inspection tools against real pages in a browser view, served by two local sites.
 * `site` is allowed for inspection and opens in task A's tab before each test; `bank` is never
 * allowed, and stands for a page whose content must not get out. `use` calls a tool as the model
 * would and parses its JSON. `after` slips an event between a browser command's answer and the
 * code waiting for it, so that tests can change page, policy or turn in the middle of an
 * inspection.
 */
import { readFileSync } from 'node:fs';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { Fields } from '#bridge';
import type { ToolCallContext } from '#services/base';
import { patchSettings } from '#services/settings';
import { startSite } from '#tests/site';
import { useViewBrowser } from '#tests/view-browser';
import { setBrowserDeveloperSitePolicy } from '../sessions/site-policy';
import { type BrowserTab, newTab } from '../tabs/tabs';
import { listEvidence } from './evidence';
import { browserDeveloperTools } from './tools';

useViewBrowser();
/**
 * Both sites set a performance mark every 5 ms under a name of their own, so a trace shows which
 * page its events came from.
 */
const bank = await startSite({ '/': `<script>setInterval(() => performance.mark('balance'), 5)</script>` });
/**
 * The token and the password are there to be redacted, and the 600 empty elements push the page
 * over the limit of 500 nodes.
 */
const site = await startSite({
  '/': `<title>Shop</title><body style="margin: 0"><p style="color: red; height: 20px">token=abc</p>
    <input id="pin" type="password" value="hunter2" aria-label="PIN">
    <script>pin.focus(); setInterval(() => performance.mark('tick'), 5)</script>${'<i></i>'.repeat(600)}`,
});
afterAll(site.close);
afterAll(bank.close);

let tab: BrowserTab;
beforeEach(async () => {
  patchSettings({ browserDeveloperModeEnabled: true });
  setBrowserDeveloperSitePolicy(site.origin, 'allow');
  tab = await newTab(`${site.origin}/?token=abc`, 'A');
});

const PAGE = { targetId: 'tab-1', url: `${site.origin}/?token=[REDACTED]` };

/**
 * Acts as task A, the owner of the tab, unless the context names another conversation.
 */
async function use(name: string, args: Fields = {}, context?: ToolCallContext) {
  const tool = browserDeveloperTools.find(({ descriptor }) => descriptor.name === `browser_${name}`)!;
  return JSON.parse(String(await tool.handler(args, { conversationId: 'A', ...context })));
}

/** The next time that the page has answered this command, `work` is done before anybody learns of it. */
function after(command: string, work: () => unknown): void {
  // The real `send` is kept before the spy takes its place, because the spy still has to pass
  // commands on.
  const { send } = tab.view.debugger;
  const spy = vi.spyOn(tab.view.debugger, 'send').mockImplementation(async (method, params) => {
    const answer = await send(method, params);
    if (method !== command) return answer;
    // Restored before `work` runs, so that commands sent by `work` itself go straight through and
    // cannot set it off again.
    spy.mockRestore();
    await work();
    return answer;
  });
}

test('no tool reaches another task’s tab', async () => {
  for (const { descriptor, handler } of browserDeveloperTools) {
    // One set of arguments for all the tools: enough to get each of them as far as looking for the
    // tab.
    const args = { kind: 'viewport', request_id: '1' };
    const asB = (more?: Fields) => handler({ ...args, ...more }, { conversationId: 'B' });
    await expect(asB(), descriptor.name).rejects.toThrow('No active browser tab');
    // The tab exists but belongs to A. To B it is reported as unknown, not as somebody else's.
    await expect(asB({ tab_id: 'tab-1' }), descriptor.name).rejects.toThrow('Unknown browser tab tab-1');
  }
});

test('snapshots are bounded and redacted', async () => {
  // `color` is asked for twice and must still come out once, with `display` keeping its own value.
  const dom = await use('dom_snapshot', { computed_styles: ['color', 'color', 'display'] });
  const node = (name: string) => dom.nodes.find(({ nodeName }: Fields) => nodeName === name);
  expect(dom).toMatchObject({ ...PAGE, kind: 'dom', document: { title: 'Shop' }, returnedNodes: 200, truncated: true });
  // The body has no margin, so the 16 above the paragraph is the paragraph's own default margin.
  // The width is that of the view.
  expect(node('P')).toMatchObject({ bounds: [0, 16, 1280, 20], styles: { color: 'rgb(255, 0, 0)', display: 'block' } });
  // The head is never laid out: it has no bounds, and its styles are empty texts rather than
  // missing.
  expect([node('HEAD').bounds, node('HEAD').styles]).toEqual([undefined, { color: '', display: '' }]);
  expect(node('INPUT').attributes).toMatchObject({ id: 'pin', value: '[REDACTED]' });
  // Asking for 1000 is no error; it is cut to 500. Without a number, the snapshot above stops at
  // 200.
  expect((await use('dom_snapshot', { max_nodes: 1000 })).nodes).toHaveLength(500);
  await expect(use('dom_snapshot', { computed_styles: ['margin'] })).rejects.toThrow('outside the fixed allowlist');

  const tree = await use('dom_snapshot', { kind: 'accessibility' });
  expect(tree.nodes).toContainEqual(expect.objectContaining({ role: 'textbox', name: 'PIN' }));
  expect(JSON.stringify([dom, tree])).not.toMatch(/abc|hunter2/);

  // The markup now holds 100 × 2000 characters of text in far fewer than 500 nodes, so it is the
  // size in bytes that ends this snapshot and not the count.
  await tab.view.run(`document.body.innerHTML = '<p>${'x '.repeat(1000)}</p>'.repeat(100)`, {
    userGesture: false,
    timeoutMs: 30_000,
  });
  await expect(use('dom_snapshot', { max_nodes: 500 })).rejects.toThrow('dom snapshot exceeded 200000 bytes');
});

test('the probes pass the browser’s check for side effects, and a screenshot is kept as evidence', async () => {
  const probe = async (kind: string) => (await use('runtime_inspect', { kind })).value;
  expect(await probe('document_state')).toMatchObject({ url: PAGE.url, title: 'Shop', readyState: 'complete' });
  expect(await probe('viewport')).toMatchObject({ innerWidth: 1280, visualViewport: { scale: 1 } });
  expect(await probe('active_element')).toMatchObject({ id: 'pin', role: null, ariaLabel: 'PIN', rect: { x: 0 } });
  // Every plain object inherits a `toString`, so a careless lookup of the probe by its name would
  // find something here.
  await expect(probe('toString')).rejects.toThrow('kind must be document_state, viewport, or active_element');
  const { metrics, layout } = await use('performance_inspect');
  expect([Object.keys(metrics).length, layout.cssLayoutViewport.clientHeight]).toEqual([15, 800]);

  // A negative x is moved to 0, and a colour that is not six hex digits after `#` becomes the
  // default.
  const shot = await use('screenshot_annotate', { annotations: [{ label: 'A', x: -5, y: 2, color: 'red' }] });
  expect(shot.annotations).toEqual([{ id: 'annotation-1', label: 'A', x: 0, y: 2, color: '#ffb020' }]);
  const png = readFileSync(shot.path);
  // A PNG keeps its width at byte 16 and its height at byte 20, both big-endian.
  expect([png.length, png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([shot.bytes, 1280, 800]);
  expect(listEvidence('tab-1')).toEqual([shot]);
  await expect(use('screenshot_annotate', { annotations: [{ x: 1, y: '2' }] })).rejects.toThrow(
    'annotations[0] requires finite x and y coordinates',
  );
});

test('an answer is thrown away when the page has moved, or the site has lost its trust meanwhile', async () => {
  const { capturePng } = tab.view;
  // The page leaves after the picture is taken but before its address is read for the second time,
  // which is the moment `readSteadily` guards.
  vi.spyOn(tab.view, 'capturePng').mockImplementation(async (options) => {
    const png = await capturePng(options);
    await tab.view.load(`${site.origin}/next`);
    return png;
  });
  await expect(use('screenshot_annotate')).rejects.toThrow('navigated during inspection; evidence was discarded');
  expect(listEvidence('tab-1')).toEqual([]);

  after('Tracing.start', () => tab.view.load(site.origin));
  // Unlike a screenshot, a trace survives a move within an allowed site and only reports it.
  expect(await use('trace_window', { duration_ms: 0 })).toMatchObject({ navigationChanged: true });
  // Goes to the bank and back, so the address is an allowed one again by the end. Comparing only
  // the first and last address would miss the visit.
  after('Tracing.start', () => tab.view.load(bank.origin).then(() => tab.view.load(site.origin)));
  await expect(use('trace_window', { duration_ms: 0 })).rejects.toThrow(`is not trusted for ${bank.origin}`);

  // The page stays where it is and only the policy changes, which the second reading of the
  // address must notice.
  after('DOMSnapshot.captureSnapshot', () => setBrowserDeveloperSitePolicy(site.origin, 'deny'));
  await expect(use('dom_snapshot')).rejects.toThrow(`is denied for ${site.origin}`);
});

test('traces wait in line, also behind one that is cancelled', async () => {
  await newTab(site.origin, 'B');
  const turn = new AbortController();
  // Cancels once tracing has really started, when there is something to stop before the next trace
  // can begin.
  after('Tracing.start', () => turn.abort());
  const cancelled = use('trace_window', { duration_ms: 10_000 }, { signal: turn.signal });
  // Started while the first is still unfinished, and both for the same tab. They can succeed only
  // if the cancelled trace gives up its place.
  const traces = [1, 2].map(() => use('trace_window', { duration_ms: 50 }, { conversationId: 'B' }));
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError', message: 'Browser inspection cancelled' });
  // The 50 ms asked for are raised to 100.
  expect(await Promise.all(traces)).toMatchObject(Array(2).fill({ targetId: 'tab-2', durationMs: 100 }));
});

test('a trace holds the events of its own tab alone', async () => {
  // The bank's page keeps setting its marks in B's tab while A's is traced, so any leak would show
  // up as `balance`.
  await newTab(bank.origin, 'B');
  const trace = (max_events: number) => use('trace_window', { duration_ms: 200, max_events });
  const marks = async () => {
    const { events } = await trace(1000);
    return new Set(events.map(({ name }: Fields) => name).filter((name: string) => /^(tick|balance)$/.test(name)));
  };
  // Polled, because a single window of 200 ms may catch no mark on a slow machine. The set must
  // hold `tick` and nothing else.
  await expect.poll(marks).toEqual(new Set(['tick']));
  await expect.poll(() => trace(5)).toMatchObject({ returnedEvents: 5, truncated: true });
});
