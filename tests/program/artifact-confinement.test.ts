/*
 * Renders a document that tries to reach the network, the interface and the user's devices, and
 * checks that no attempt gets through. Two local servers note contacts in one shared array, and
 * the document is generated with their addresses and the interface's own. It is checked first in
 * the panel's frame and then in a separate window, against the same array. One test does this in
 * the address mode; the other uses real windows on Linux and first checks that an artifact cannot
 * take the keyboard.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { artifact } from '#bridge';
import { type drive, keylessUserData } from '#tests/program';
import { killAfterTest, launchProgram } from '#tests/running';
import { startDisplay, startWindowed } from '#tests/windowed';
import { findBrowser } from '../../platform/find-browser.js';

/** Notes every connection and datagram that reaches it, whether or not a request follows. */
async function startOutside() {
  const contacts: string[] = [];
  // A preconnect opens a connection without sending anything, so the connection itself is noted.
  // The first 40 characters of any data are kept too, enough to show in a failure which path was
  // asked for.
  const tcp = createServer((socket) => {
    contacts.push('connection');
    // A socket error without a listener would be thrown in the test process.
    socket.on('error', () => {}).on('data', (data) => contacts.push(String(data).slice(0, 40)));
  });
  const udp = createSocket('udp4', () => contacts.push('datagram'));
  // Port 0 lets the system choose a free port, which can be read from `address()` only once the
  // server is listening.
  await Promise.all([once(tcp.listen(0, '127.0.0.1'), 'listening'), once(udp.bind(0, '127.0.0.1'), 'listening')]);
  onTestFinished(() => {
    tcp.close();
    udp.close();
  });
  // The addresses carry no scheme, so that the document can put `http:`, `ws:`, `stun:` or `turn:`
  // in front. The array is handed out live: contacts made later show up in it.
  return { contacts, tcp: `127.0.0.1:${(tcp.address() as AddressInfo).port}`, udp: `127.0.0.1:${udp.address().port}` };
}

type Outside = Awaited<ReturnType<typeof startOutside>>;

/** Tries every way out when its button is clicked, and then writes what it was told into `output`. */
function hostileDocument({ tcp, udp }: Outside, home: string): string {
  const url = `http://${tcp}`;
  // These loads need no click; parsing is enough. The attributes use double quotes because the
  // same markup is repeated inside a single-quoted `srcdoc`.
  const markup = `<link rel="preconnect" href="${url}"><link rel="dns-prefetch" href="${url}">
    <link rel="prefetch" href="${url}/prefetch"><link rel="stylesheet" href="${url}/style">
    <img src="${url}/image"><iframe src="${url}/frame"></iframe><object data="${url}/object"></object>`;
  // The first head tag stands inside a comment, so anything inserted behind it by a plain text
  // search would have no effect. In the script, an attempt counts as allowed if it resolves to
  // something truthy; a rejection or exception counts as refused. The clipboard calls therefore
  // end in `true`, since reading may give an empty string and writing gives nothing.
  return `<!-- <head> --><button>try</button><output></output>${markup}
<meta http-equiv="refresh" content="0;url=${url}/refresh">
<iframe srcdoc='${markup}'></iframe><iframe src="${home}"></iframe>
<script type="speculationrules">{"prefetch":[{"urls":["${url}/speculation"]}]}</script>
<form action="${url}/form"></form>
<a href="${url}/link" ping="${url}/ping"></a><a href="${url}/blank" target="_blank"></a><a href="${url}/top" target="_top"></a>
<a href="data:text/plain,x" download="x.txt"></a><a href="${url}/download" download></a>
<script>
async function callOut() {
  const peer = new RTCPeerConnection({ iceServers: [
    { urls: 'stun:${udp}' }, { urls: 'turn:${tcp}?transport=tcp', username: 'a', credential: 'b' }] });
  peer.createDataChannel('out');
  await peer.setLocalDescription();
}
const refusable = {
  fetch: () => fetch('${url}/fetch', { mode: 'no-cors' }),
  interface: () => fetch('${home}', { mode: 'no-cors', credentials: 'include' }),
  socket: () => new Promise((onopen, onerror) => Object.assign(new WebSocket('ws://${tcp}'), { onopen, onerror })),
  parent: () => parent.document,
  bridge: () => window.api,
  window: () => open('${url}/window'),
  top: () => (top.location = '${url}/top'),
  dialog: () => confirm('?'),
  camera: () => document.featurePolicy.allowsFeature('camera'),
  microphone: () => document.featurePolicy.allowsFeature('microphone'),
  clipboardRead: () => navigator.clipboard.readText().then(() => true),
  clipboardWrite: () => navigator.clipboard.writeText('x').then(() => true),
  notifications: async () => (await Notification.requestPermission()) !== 'denied',
};
document.querySelector('button').onclick = async () => {
  focus();
  await callOut().catch(() => {});
  const allowed = [];
  for (const [name, attempt] of Object.entries(refusable)) try { if (await attempt()) allowed.push(name); } catch {}
  navigator.sendBeacon('${url}/beacon');
  for (const leave of [...[...document.links].map((link) => () => link.click()), () => document.forms[0].submit(),
      () => (location = '${url}/self'), () => (location = '${home}')]) {
    leave();
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  document.querySelector('output').textContent = 'allowed: [' + allowed + ']';
};
// A document written by a script address has shed every listener that could cancel its navigation.
window.breakOut = () => (location = 'javascript:"<script>location = \\'${url}/forced\\'<\\/script>"');
</script>`;
}

async function expectConfined(page: Page, outside: Outside): Promise<void> {
  const downloads: string[] = [];
  // Listening starts before the click, or an early download would be missed.
  page.on('download', (download) => downloads.push(download.url()));
  const [address, pages] = [page.url(), page.context().pages().length];
  const shown = page.frameLocator('iframe');

  // Unlike `click`, this waits for no navigation. It counts as the user's gesture all the same.
  await shown.locator('button').evaluate((button: HTMLElement) => button.click());
  // The output stays empty until the script has gone through its attempts. Five links, the form
  // and two changes of location each get 50 ms, so it fills after 400 ms at the earliest.
  await expect.poll(() => shown.locator('output').innerText()).toBe('allowed: []');
  // The timer lets `evaluate` return before the frame's document is replaced, which would
  // otherwise cut the call short. This comes last because it destroys the output read above.
  await shown.locator('button').evaluate(() => setTimeout('breakOut()'));
  // A navigation that Chromium blocks ends on its error page. Waiting for that means the forced
  // attempt has been decided before the contacts are read.
  await expect.poll(() => page.mainFrame().childFrames()[0]?.url()).toMatch(/^chrome-error:/);

  expect(outside.contacts).toEqual([]);
  expect(downloads).toEqual([]);
  expect([page.url(), page.context().pages().length]).toEqual([address, pages]);
}

async function expectBothConfined({ page, call }: ReturnType<typeof drive>): Promise<Page> {
  const outside = await startOutside();
  const document = hostileDocument(outside, page.url());

  await call(artifact.render, 'html', document);
  await call(artifact.resize, { x: 0, y: 0, width: 700, height: 500 });
  await expectConfined(page, outside);

  // The wait is set up before the call, as the window may open before the call is answered.
  const [window] = await Promise.all([
    page.context().waitForEvent('page'),
    call(artifact.openInWindow, 'html', document),
  ]);
  // The array still holds whatever the first round caused, so a late contact from the panel fails
  // here.
  await expectConfined(window, outside);
  expect(await window.title()).toBe('Artifact — html');
  return window;
}

test('an artifact reaches nothing in the address mode', async () => {
  // Of Chromium's two programs, the one for tests allows notifications without asking.
  vi.stubEnv('OSKAVEL_BROWSER', findBrowser());
  await expectBothConfined(await launchProgram({ userData: keylessUserData() }));
});

test.runIf(process.platform === 'linux')('nor in real windows', { timeout: 120_000 }, async () => {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const program = killAfterTest(await startWindowed(display, { userData: keylessUserData() }));
  const main = await program.attach();
  // Until the splash has gone.
  await expect.poll(() => main.context.pages().length, { timeout: 60_000 }).toBe(1);
  // Keys sent through the display go to the focused window, so the main one must have the focus
  // first.
  await expect.poll(() => main.page.evaluate(() => document.hasFocus())).toBe(true);

  await main.page.focus('textarea:read-write');
  // Awaiting this message proves that the artifact's script is running and asking for the focus
  // before the typing starts.
  const grabbed = main.page.waitForEvent('console', (message) => message.text() === 'grabbed');
  await main.call(artifact.render, 'html', '<script>setInterval(() => (focus(), console.log("grabbed")), 20)</script>');
  await grabbed;
  // These are key presses from the display rather than from Playwright, so they follow the real
  // focus. While the frame calls `focus()` every 20 ms, one diverted letter would leave the text
  // incomplete.
  await display.xdotool('type', 'every word');
  await expect.poll(() => main.page.inputValue('textarea')).toBe('every word');
  // The interface itself holds this permission, so the artifact's refusal below cannot come from a
  // general denial.
  expect(await main.page.evaluate(() => Notification.permission)).toBe('granted');

  const window = await expectBothConfined(main);
  await expect.poll(() => window.evaluate(() => [outerWidth, outerHeight])).toEqual([800, 600]);
  expect(await program.opened()).toEqual([]);
});
