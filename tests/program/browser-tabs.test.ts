// The in-app browser in the real program: the user operates one task's tab, while models work in the tabs of others.

import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { browser, chat, conversation, type Fields, permissions, settings } from '#bridge';
import { FRAME } from '#tests/program';
import { startScriptedProvider } from '#tests/provider';
import { launchProgram } from '#tests/running';
import { DEAD_ADDRESS, startSite } from '#tests/site';
import { tempFolder } from '#tests/temp';
import { compose } from '#tests/view/input-method';

const VIEW = '[data-browser-view]';
const BOUNDS = { x: 300, y: 100, width: 900, height: 500 };
/**
 * Fixed rows keep their place when the page scrolls. Each is 40 pixels high, so its middle lies 20
 * below `top`, which explains the clicks at 20, 70, 120 and 170.
 */
const row = (top: number) => `style="position: fixed; left: 0; top: ${top}px; width: 200px; height: 40px"`;

const provider = await startScriptedProvider({ strict: true });
/**
 * The pages report through their titles, which the test can read from the list of tabs without
 * looking into the picture. `/user` also turns from red to blue when its input gets the focus.
 * `/blank` has its `Welcome` only inside a script, where no reader sees it. `/hostile` takes its
 * target from the fragment of its address and joins five outcomes into the title.
 */
const site = await startSite({
  '/user': `<title>User</title><body style="background: red; height: 3000px">
    <input ${row(0)} onfocus="document.body.style.background = 'blue'" oninput="document.title = value">
    <select ${row(50)} onchange="document.title = value"><option>one<option>two</select>
    <button ${row(100)} onclick="document.title = prompt('Your name?')"></button>
    <a ${row(150)} href="/form">link</a>
    <script>onscroll = () => (document.title = 'scrolled')</script>`,
  '/form': `<title>Form</title><input><button onclick="result.textContent = document.querySelector('input').value"></button><p id="result">`,
  '/late': `<div id="root"></div><script>setTimeout(() => (root.innerHTML = '<h1>Welcome</h1>'), 1000)</script>`,
  '/blank': '<div id="root"></div><script>var t = "Welcome"</script>',
  '/hostile': `<body><script>
    const target = location.hash.slice(1);
    const outcome = (element, good) => new Promise((resolve) => Object.assign(element, { [good]: () => resolve('got'), onerror: () => resolve('refused') }));
    const fetched = (path, init) => fetch(target + path, { credentials: 'include', ...init }).then(() => 'got', () => 'refused');
    const frame = Object.assign(document.createElement('iframe'), { src: target });
    Promise.all([
      fetched('/about.json'),
      fetched('/upload', { method: 'POST', body: 'x' }),
      outcome(new WebSocket(target.replace('http', 'ws') + '/socket'), 'onopen'),
      outcome(Object.assign(new Image(), { src: target + '/icon.png' }), 'onload'),
      outcome(document.body.appendChild(frame), 'onload').then(() => (frame.contentDocument ? 'got' : 'refused')),
    ]).then((all) => (document.title = all.join()));
  </script>`,
});
afterAll(site.close);
afterAll(() => provider.close());

async function start() {
  const userData = tempFolder();
  writeFileSync(join(userData, 'settings.json'), JSON.stringify(provider.settings));
  const program = await launchProgram({ userData, env: { OSKAVEL_NO_SANDBOX: '1' } });
  await program.page.waitForSelector(FRAME);
  await program.call(settings.set, { toolSurface: 'full' });
  const newTask = async () => (await program.call(conversation.create, provider.model)).id;

  /** A turn of one call. Answers the result as the model read it. */
  async function use(conversationId: string, call: string, args: Fields): Promise<string> {
    await program.call(permissions.setGlobalPolicy, call, 'allow');
    provider.script({ call, args }, 'Done');
    await program.call(chat.send, { conversationId, model: provider.model, content: 'Go' });
    return String(provider.chats.at(-1)!.messages.at(-1)!.content);
  }

  // Finds the browser processes by the profile folder in their arguments. The folder lies in this
  // test's own user data, so other programs on the machine do not match. The option `ww` keeps
  // long lines from being cut off.
  const viewProcesses = () =>
    execFileSync('ps', ['axww', '-o', 'args'], { encoding: 'utf8' })
      .split('\n')
      .filter((line) => line.includes(join(userData, 'view-profile')));
  return { ...program, newTask, use, viewProcesses };
}

test('the user operates the visible task’s tab, and another task works beside it', async () => {
  const { page, call, received, newTask, use, viewProcesses, stop } = await start();
  const [a, b] = [await newTask(), await newTask()];
  const titles = async (ownerId = a) => (await call(browser.listTabs, { ownerId })).tabs.map(({ title }) => title);
  // Takes a height within the tab and adds the view's position: `click(70)` lands at (320, 170) in
  // the window, in the middle of the select.
  const click = (y: number, button?: 'middle') => page.mouse.click(BOUNDS.x + 20, BOUNDS.y + y, { button });
  /** The frame's width, and the strongest colour of its middle. */
  const picture = () =>
    page.locator(`${VIEW} canvas`).evaluate((canvas: HTMLCanvasElement) => {
      const [red, , blue] = canvas.getContext('2d')!.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data;
      return [canvas.width, red! > blue! ? 'red' : 'blue'];
    });

  // No browser runs until a tab is wanted.
  expect(viewProcesses()).toEqual([]);
  // The new tab names no owner and goes to the task set here, whose titles are read below.
  await call(browser.setOwner, { ownerId: a });
  expect(await call(browser.newTab, { url: `${site.origin}/user` })).toEqual({ id: 'tab-1' });
  await call(browser.setVisible, { visible: true });
  await call(browser.setBounds, BOUNDS);
  await expect.poll(picture).toEqual([BOUNDS.width, 'red']);
  expect(await page.locator(VIEW).boundingBox()).toEqual(BOUNDS);

  await click(20);
  await expect.poll(picture).toEqual([BOUNDS.width, 'blue']);
  await page.keyboard.type('Hi!x');
  await page.keyboard.press('Backspace');
  // Typing `Hi!x` and one Backspace leave `Hi!`. The composed kana must then give way to the
  // confirmed text instead of staying beside it.
  await (await compose(page, 'にほん')).confirm('日本');
  await expect.poll(titles).toEqual(['Hi!日本']);

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.press('ControlOrMeta+x');
  // Cutting empties the input and with it the title, and a tab without a title is listed by its
  // address. Waiting for this ensures that the clipboard is used after the cut has taken place.
  await expect.poll(titles).toEqual([`${site.origin}/user`]);
  for (const key of ['ControlOrMeta+v', 'ControlOrMeta+v']) await page.keyboard.press(key);
  await expect.poll(titles).toEqual(['Hi!日本Hi!日本']);

  await click(70);
  // The options are elements of the interface, laid over the view, and not part of the tab's
  // picture.
  await page.locator(VIEW).getByRole('option', { name: 'two' }).click();
  await expect.poll(titles).toEqual(['two']);
  await click(120);
  // The page's `prompt` waits for its answer while the interface shows it as a dialog of its own.
  await page.getByRole('alertdialog').filter({ hasText: 'Your name?' }).getByRole('textbox').fill('Ada');
  await page.keyboard.press('Enter');
  await expect.poll(titles).toEqual(['Ada']);

  // Noted before the other task starts, to show afterwards that its work has not switched the
  // user's tab.
  const activations = await received(browser.onActiveTab);
  expect(await use(b, 'browser_open', { url: `${site.origin}/form` })).toBe(
    `Opened ${site.origin}/form (tab tab-2, title "Form")`,
  );
  expect(await use(b, 'browser_type', { selector: 'input', text: 'ok' })).toBe('typed');
  expect(await use(b, 'browser_click', { selector: 'button' })).toBe('clicked');
  expect(await use(b, 'browser_evaluate_readonly', { kind: 'text', selector: '#result' })).toBe('["ok"]');
  // Tab 1 belongs to the first task, so for this one it does not exist, even when named outright.
  expect(await use(b, 'browser_click', { selector: 'a', tab_id: 'tab-1' })).toBe(
    'Error: No active browser tab. Use browser_open first.',
  );
  expect([await received(browser.onActiveTab), await titles()]).toEqual([activations, ['Ada']]);
  // Deleting a conversation also closes its tabs.
  await call(conversation.delete, b);
  expect(await titles(b)).toEqual([]);

  // The pointer still rests on the view from the last click, so the wheel scrolls the page in the
  // tab.
  await page.mouse.wheel(0, 300);
  await expect.poll(titles).toEqual(['scrolled']);
  // A middle click opens the link in a second tab and leaves the first where it was.
  await click(170, 'middle');
  await expect.poll(titles).toEqual(['scrolled', 'Form']);

  await page.reload();
  await page.waitForSelector(FRAME);
  expect(await page.locator(VIEW).isVisible()).toBe(false);
  await call(browser.setActiveTab, { id: 'tab-1' });
  await call(browser.setVisible, { visible: true });
  // The background is still blue, so the tab has lived through the reload of the interface without
  // being loaded again.
  await expect.poll(picture).toEqual([BOUNDS.width, 'blue']);

  expect(viewProcesses()).not.toEqual([]);
  expect(await stop()).toBe(0);
  // Polled, because the processes may take a moment to end after the program has exited.
  await expect.poll(viewProcesses).toEqual([]);
});

test('the front-end check tells a working page from a blank or absent one, and no tab reaches our own server', async () => {
  const { page, call, newTask, use, viewProcesses, kill } = await start();
  const task = await newTask();
  const check = async (url: string, more?: Fields) =>
    JSON.parse(await use(task, 'frontend_qa', { url, expected_text: ['Welcome'], ...more }));

  // The heading appears after one second, so the check has to wait for it instead of judging the
  // page as first loaded.
  expect(await check(`${site.origin}/late`, { selectors: ['h1'] })).toMatchObject({ status: 'passed', notes: [] });
  // The expected word is present in the source but not visible, so the check fails. `<` is no
  // valid selector; this must come back as a failed detail and not end the whole check.
  expect(await check(`${site.origin}/blank`, { selectors: ['<'] })).toMatchObject({
    status: 'failed',
    checks: [{ ok: false }, { details: expect.stringContaining('Could not evaluate selector: eval-error') }],
    notes: [expect.stringContaining('The page body has no visible text')],
  });
  expect(await check(DEAD_ADDRESS)).toMatchObject({
    status: 'failed',
    screenshotResult: 'Skipped: page did not open.',
  });
  // With a new tab the same dead address is reported as a page that did not load, rather than one
  // that did not open.
  expect(await check(DEAD_ADDRESS, { new_tab: true })).toMatchObject({
    status: 'failed',
    screenshotResult: 'Skipped: page did not load.',
  });

  const { origin } = new URL(page.url());
  // The tab belongs to no task. The interface's origin travels in the fragment, where the page's
  // script picks it up.
  await call(browser.newTab, { url: `${site.origin}/hostile#${origin}`, ownerId: null });
  await expect
    .poll(async () => (await call(browser.listTabs, { ownerId: null })).tabs[0]!.title)
    .toBe(Array(5).fill('refused').join());
  // Opening the address directly, as a model might, leads to a page with a refusal instead of the
  // interface.
  await use(task, 'browser_open', { url: origin });
  expect(await use(task, 'browser_evaluate_readonly', { kind: 'text', selector: 'body' })).toContain(
    'does not open Oskavel',
  );

  // Unlike `stop`, this gives no orderly end, and the browser processes must still not be left
  // behind.
  await kill();
  await expect.poll(viewProcesses).toEqual([]);
});
