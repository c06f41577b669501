/*
 * Drives browser views against a small local site and checks what they report, refuse and survive.
 * Each test gets a view from `open`, which collects the texts of its events by name, and acts in
 * the page through `run`. Events arrive some time after the action that causes them, so they are
 * polled rather than read once. The tests share one site, whose list of requested paths shows what
 * really reached the server.
 */
import { afterAll, expect, test } from 'vitest';
import type { BrowserView } from '#platform';
import { startSite } from '#tests/site';
import { useViewBrowser } from '#tests/view-browser';

const desktop = useViewBrowser();
/**
 * `/endless` sends its beacon before it loops, which tells a test that the script has started. The
 * link carries a fragment, which a server never receives, so its report must get it elsewhere.
 */
const site = await startSite({
  '/a': '<title>A</title>',
  '/b': '<title>B</title><iframe src="/a"></iframe>',
  '/links': '<a href="/linked#part" target="_blank">link</a>',
  '/endless': `<script>navigator.sendBeacon('/looping'); for (;;);</script>`,
  '/file': (_, response) => response.writeHead(200, { 'Content-Disposition': 'attachment' }).end('data'),
});
afterAll(site.close);

/**
 * Without a user gesture the browser blocks new windows, so tests pass true where a real click is
 * meant.
 */
const run = (view: BrowserView, script: string, userGesture = false) =>
  view.run(script, { userGesture, timeoutMs: 60_000 });

async function open(path: string) {
  const view = desktop.views.browser();
  const heard = {
    title: [] as string[],
    'open-request': [] as string[],
    failed: [] as string[],
    closed: [] as string[],
  };
  // Listeners are added before the load, so that events fired during it are caught.
  for (const [event, texts] of Object.entries(heard)) view.on(event as keyof typeof heard, (text) => texts.push(text));
  await view.load(site.origin + path);
  return { view, heard };
}

test('address, title and history follow the top frame', async () => {
  const { view, heard } = await open('/a');
  expect([view.url(), heard.title, view.canGoBack()]).toEqual([`${site.origin}/a`, ['A'], false]);
  await view.load(`${site.origin}/b`);
  // Only the fragment changes, so the document stays and no second 'B' is reported, yet the
  // history grows: going back from `/b#end` lands on `/b`.
  await view.load(`${site.origin}/b#end`);
  await run(view, 'document.title = "Changed"');
  await expect.poll(() => heard.title).toEqual(['A', 'B', 'Changed']);
  expect([view.url(), view.canGoBack(), view.canGoForward()]).toEqual([`${site.origin}/b#end`, true, false]);
  view.goBack();
  await expect.poll(() => [view.url(), view.canGoForward()]).toEqual([`${site.origin}/b`, true]);
});

test('files, downloads, permissions and unseen dialogs are refused, and a hidden page goes on', async () => {
  const { view } = await open('/a');
  // A second page is opened so that the first need not be the one in front. The animation frame
  // requested below would otherwise prove little.
  await open('/b');
  await expect(view.load('file:///etc/hosts')).rejects.toThrow('only http');
  await expect(view.load(`${site.origin}/file`)).rejects.toThrow('ERR_ABORTED');
  expect(view.url()).toBe(`${site.origin}/a`);
  expect(await run(view, 'Notification.requestPermission()', true)).toBe('denied');
  // The view was never shown, so both dialogs are dismissed: the prompt gives null and not its
  // default, "yes".
  expect(await run(view, '[confirm("?"), prompt("?", "yes")]', true)).toEqual([false, null]);
  expect(
    await run(
      view,
      'new Promise(requestAnimationFrame).then(() => matchMedia("(prefers-color-scheme: dark)").matches)',
    ),
  ).toBe(false);
  // The handler asks to stay, but out of sight that question is accepted, so the next load must
  // succeed.
  await run(view, 'onbeforeunload = (event) => event.preventDefault()', true);
  await view.load(`${site.origin}/b`);
});

test('only a window that really opened is reported, and it loads nothing', async () => {
  const { view, heard } = await open('/links');
  // These fifty attempts are blocked, but each may still be noted as a wanted address. The one
  // report that follows must name `/wanted`.
  await run(view, 'for (let i = 0; i < 50; i++) open("/blocked")');
  await run(view, 'void open("/wanted")', true);
  await expect.poll(() => heard['open-request']).toEqual([`${site.origin}/wanted`]);
  await run(view, 'document.links[0].click()', true);
  await expect.poll(() => heard['open-request']).toEqual([`${site.origin}/wanted`, `${site.origin}/linked#part`]);
  expect(site.requested.filter((path) => /blocked|wanted|linked/.test(path))).toEqual([]);
});

test('a handler that loops is ended, a crash rejects what is open, and the page can be loaded again', async () => {
  const { view, heard } = await open('/a');
  await run(view, 'void (onclick = () => { for (;;); })');
  // The click never returns, so the call fails after 500 ms. The sum afterwards shows that the
  // loop was ended and the page answers again.
  await expect(view.run('document.body.click()', { userGesture: true, timeoutMs: 500 })).rejects.toThrow();
  expect(await run(view, '1 + 1')).toBe(2);

  const waiting = run(view, 'new Promise(() => {})');
  view.debugger.attach();
  // Both the script that was already waiting and the command that causes the crash must be
  // rejected.
  await Promise.all([waiting, view.debugger.send('Page.crash')].map((call) => expect(call).rejects.toThrow(/crashed/)));
  await expect(view.capturePng({ timeoutMs: 60_000 })).rejects.toThrow('crashed');
  await expect.poll(() => heard.failed).toEqual(['The page has crashed']);
  await view.load(`${site.origin}/b`);
  expect(await run(view, 'document.title')).toBe('B');
});

test('a page whose own script never ends can be left', async () => {
  const { view } = await open('/a');
  // Not awaited, because the page's script never ends. The empty catch keeps a rejection from
  // counting as unhandled.
  view.load(`${site.origin}/endless`).catch(() => {});
  await expect.poll(() => [view.url(), site.requested.includes('/looping')]).toEqual([`${site.origin}/endless`, true]);
  await view.load(`${site.origin}/b`);
  await expect.poll(() => run(view, 'document.title')).toBe('B');
});

test('the debugger stays within its page, and a line logged while it was detached appears once', async () => {
  const { view } = await open('/a');
  const lines: unknown[] = [];
  view.debugger.on('message', (method, { args }) => {
    if (method === 'Runtime.consoleAPICalled') lines.push((args as { value: string }[])[0]!.value);
  });
  expect(() => view.debugger.attach('9.9')).toThrow('9.9');
  view.debugger.attach('1.3');
  await expect(view.debugger.send('Target.getTargets')).rejects.toThrow('not allowed');
  await view.debugger.send('Runtime.enable');
  view.debugger.detach();
  await run(view, 'console.log("meanwhile")');
  expect(lines).toEqual([]);

  // Attaching twice before enabling must not deliver the stored line twice.
  view.debugger.attach();
  view.debugger.detach();
  view.debugger.attach();
  await view.debugger.send('Runtime.enable');
  await run(view, 'console.log("later")');
  await expect.poll(() => lines).toEqual(['meanwhile', 'later']);
});
