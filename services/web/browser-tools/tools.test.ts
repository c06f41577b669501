/*
 * Calls the browser tools through their handlers, on pages that a test site serves, and compares
 * the texts they answer. The site and the bundled React form are built once and shared by the
 * tests. Tabs are not shared: the expected ids and lists rely on a test starting without the tabs
 * of earlier ones. What a page does on its own time, such as a render or a popup, is awaited with
 * expect.poll.
 */
import { readFileSync } from 'node:fs';
import { build } from 'esbuild';
import { afterAll, expect, test } from 'vitest';
import type { Fields } from '#bridge';
import { DEAD_ADDRESS, startSite } from '#tests/site';
import { useViewBrowser } from '#tests/view-browser';
import { checkFrontend } from '../frontend-check/check';
import { getActiveTab, listTabs, navigate } from '../tabs/tabs';
import { NO_TAB, SCREENSHOT_SAVED } from './answers';
import { browserTools } from './tools';

/**
 * The output shows what React's state holds: the length of the typed text, and whether the press
 * opened the menu. It therefore changes only if React noticed the events. flushSync puts the form
 * into the page before the script ends, so later calls find its fields.
 */
const REACT_FORM = `
  import { useState } from 'react';
  import { flushSync } from 'react-dom';
  import { createRoot } from 'react-dom/client';
  function Form() {
    const [text, setText] = useState(''), [menu, setMenu] = useState(false);
    return <form>
      <input type="password" value={text} onChange={(event) => setText(event.target.value)} />
      <button type="button" onPointerDown={() => setMenu(true)} />
      <output>{text.length} {String(menu)}</output>
    </form>;
  }
  flushSync(() => createRoot(document.querySelector('div')).render(<Form />));`;
/**
 * Bundled in memory and served as /form.js. Code from stdin has no folder of its own, so
 * resolveDir says where the search for react begins.
 */
const { outputFiles } = await build({
  stdin: { contents: REACT_FORM, loader: 'jsx', resolveDir: import.meta.dirname },
  bundle: true,
  jsx: 'automatic',
  write: false,
});

useViewBrowser();
/**
 * The first page goes beyond the tools' limits on purpose: 60 list items against 50 per read, and
 * 32000 characters in the pre against a cap of 30000. The title of /sly tries to open a window
 * whenever it is read.
 */
const site = await startSite({
  '/page': `<title>Page</title><meta property="og:title" content="Shared">
    <ul>${'<li> Item </li>'.repeat(60)}</ul><a href="/next"> Next </a><input value="item"><div contenteditable>old</div>
    <select><option>One</select>
    <iframe srcdoc="item"></iframe><pre>${'x '.repeat(16_000)}</pre>The end`,
  '/moved': (_, response) => response.writeHead(302, { Location: '/page' }).end(),
  '/nothing': (_, response) => response.writeHead(204).end(),
  '/form': '<div></div><script src="/form.js"></script>',
  '/form.js': (_, response) => response.end(outputFiles[0]!.text),
  '/sly': `<button onclick="window.open('/page')"></button>
    <script>Object.defineProperty(document, 'title', { get: () => String(window.open('/trap')) })</script>`,
  '/dead-link': `<a href="${DEAD_ADDRESS}">link</a>`,
});
afterAll(site.close);

/**
 * The conversation id becomes the owner of the tabs, so a call with B sees none of A's.
 */
const call = (name: string, args: Fields = {}, conversationId = 'A') =>
  browserTools.find(({ descriptor }) => descriptor.name === `browser_${name}`)!.handler(args, { conversationId });
const open = (path: string) => call('open', { url: site.origin + path });
const read = (kind: string, selector?: string, more?: Fields) => call('evaluate_readonly', { kind, selector, ...more });

test('a page is opened, read, searched and captured', async () => {
  expect([await call('get_current_tab'), await read('title')]).toEqual(['No active tab', NO_TAB]);
  // Gives tab-1 a first page, which is why canGoBack is true once the next open has reused the
  // tab.
  await open('/form');
  expect(await open('/moved')).toBe(`Opened ${site.origin}/page (tab tab-1, title "Page")`);
  expect(await call('get_current_tab')).toBe(
    `{"id":"tab-1","title":"Page","url":"${site.origin}/page","loading":false,"canGoBack":true,"canGoForward":false}`,
  );

  // Building the array starts all the calls, and the loop below only awaits them, so no case may
  // depend on a lasting change made by another. The 62 matches are the 60 items, the input's value
  // and the text in the iframe. The cut read of the pre has 30000 characters: the opening bracket
  // and quote, then 29998 of text. The refused option "Two" must leave the select at "One".
  const cases: [answer: Promise<unknown>, expected: unknown][] = [
    [read('text', 'li', { limit: 0 }), '["Item"]'],
    [read('html', 'li', { limit: 2.7 }), '["<li> Item </li>","<li> Item </li>"]'],
    [read('attr', 'li', { attr: 'id', limit: 500 }), JSON.stringify(Array(50).fill(null))],
    [read('value', 'a, input', { limit: 2 }), '[null,"item"]'],
    [read('count', 'li'), '60'],
    [read('exists', '[title="\'); alert(1) //"]'), 'false'],
    [read('meta', undefined, { attr: 'og:title' }), '"Shared"'],
    [read('links'), `[{"text":"Next","href":"${site.origin}/next"}]`],
    [read('text', 'pre'), `["${'x '.repeat(14_999)}\n[truncated at 30000 chars]`],
    [read('text', '<'), expect.stringMatching(/^eval-error: .*not a valid selector/)],
    [read('text'), 'Error: selector is required for kind="text".'],
    [call('find', { text: 'item' }), 'Found 62 match(es)'],
    [call('find', { text: 'ITEM', case_sensitive: true }), 'No matches'],
    [call('find', { text: 'item', tab_id: 'tab-1' }, 'B'), NO_TAB],
    [call('click', { selector: '#none' }), 'not-found'],
    [call('click', { selector: '<' }), expect.stringMatching(/^Error: page script failed — .*not a valid selector/)],
    [call('type', { selector: 'li', text: 'x' }), 'not-editable'],
    [call('type', { selector: 'select', text: 'Two' }), 'type-error: the field does not accept this value'],
    [read('value', 'select'), '["One"]'],
  ];
  for (const [answer, expected] of cases) expect(await answer).toEqual(expected);
  // The elements of an array are evaluated in order, so the read starts after the typing is done.
  expect([await call('type', { selector: 'div', text: 'new' }), await read('text', 'div')]).toEqual([
    'typed',
    '["new"]',
  ]);

  // Two captures at once may fall into the same millisecond and must still get different paths.
  const saved = await Promise.all([call('screenshot'), call('screenshot')]);
  expect(new Set(saved).size).toBe(2);
  const png = readFileSync(String(saved[0]).replace(SCREENSHOT_SAVED, ''));
  // In a PNG file, the bytes 1 to 3 spell its name, and the image width is a big-endian number at
  // byte 16.
  expect([png.toString('latin1', 1, 4), png.readUInt32BE(16)]).toEqual(['PNG', 1280]);
});

test('an application notices typing and clicking, and a typed password cannot be read back', async () => {
  await open('/form');
  expect(await read('value', 'input')).toBe('[""]');
  expect(await call('type', { selector: 'input', text: 'hunter2' })).toBe('typed');
  expect(await call('click', { selector: 'button' })).toBe('clicked');
  // The typed word has 7 characters, and "true" comes from the pointerdown handler, which a bare
  // click event would not have reached.
  await expect.poll(() => read('text', 'output')).toBe('["7 true"]');
  // The password is asked for in three ways: as the live value, as the attribute that React
  // mirrors it into, and within the markup of the form around it.
  expect(await read('value', 'input')).toBe('["[REDACTED]"]');
  expect(await read('attr', 'input', { attr: 'value' })).toBe('["[REDACTED]"]');
  expect(await read('html', 'form')).toContain('value=\\"[REDACTED]\\"');
});

test('a click may open a tab, and reading may not', async () => {
  await open('/sly');
  // The title's getter calls window.open, which returns null without a user gesture, and String
  // makes that "null".
  expect(await read('title')).toBe('"null"');
  await call('click', { selector: 'button' });
  await expect.poll(() => getActiveTab('A')?.title).toBe('Page');
  // Two tabs and no third: the button's window was opened, the trap was not.
  expect(listTabs('A').map(({ id }) => id)).toEqual(['tab-1', 'tab-2']);
});

test('a failed load is named in the title, and a load without a document changes nothing', async () => {
  const refused = 'net::ERR_CONNECTION_REFUSED';
  expect(await call('open', { url: DEAD_ADDRESS })).toBe(
    `Opened ${DEAD_ADDRESS} (tab tab-1, title "Failed to load — ${refused}")`,
  );
  // The first open had no tab to reuse and made one, which stays and names the error in its title.
  // This one reuses that tab, where the failed load rejects and becomes an error text.
  expect(await call('open', { url: DEAD_ADDRESS })).toBe(`Error: failed to load ${DEAD_ADDRESS} — ${refused}`);
  await open('/dead-link');
  await call('click', { selector: 'a' });
  await expect
    .poll(() => listTabs('A'))
    .toMatchObject([{ url: DEAD_ADDRESS, title: 'Failed to load — ERR_CONNECTION_REFUSED', loading: false }]);

  await open('/page');
  // Status 204 brings no document. The tab shows the new address while it loads, then returns to
  // the address and title of the page it still holds.
  navigate('tab-1', `${site.origin}/nothing`);
  expect(listTabs('A')).toMatchObject([{ url: `${site.origin}/nothing`, loading: true }]);
  await expect.poll(() => listTabs('A')).toMatchObject([{ url: `${site.origin}/page`, title: 'Page', loading: false }]);
});

test('the front-end check sees the whole text, in its own task’s tab, and passes nothing unasked', async () => {
  await open('/form');
  const url = `${site.origin}/page`;
  // The blank text gets no entry among the checks, and "THE END" matches "The end" on the page, so
  // case does not count.
  const report = await checkFrontend({ url, expected_text: [' ', 'THE END'], selectors: ['ul'] }, 'B');
  expect(report).toMatchObject({
    status: 'passed',
    title: 'Page',
    checks: [{ target: 'THE END' }, { target: 'ul' }],
    notes: [],
  });
  // More than the cap of the read tool, since readVisibleText does not shorten.
  expect(report.bodyTextLength).toBeGreaterThan(30_000);
  expect(report.bodyTextPreview).toMatch(/^.{2000}\n\.\.\. \(truncated\)$/s);
  expect(getActiveTab('A')?.url).toBe(`${site.origin}/form`);
  // With no text or selector to look for, the check ends in needs_review and not in passed.
  expect(await checkFrontend({ url }, 'B')).toMatchObject({ status: 'needs_review', notes: [] });
});
