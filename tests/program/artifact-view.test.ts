/*
 * Checks how artifacts of each tested type are drawn, how their frame follows the panel, and how
 * they open in a window of their own. Sources go in through `artifact.render` or
 * `artifact.openInWindow`, and the results are read from the iframe that the page then contains.
 * Each test launches its own program, but the steps within a test build on one another: a later
 * render replaces the earlier one, and bounds stay in force.
 */
import { readdirSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { artifact } from '#bridge';
import { FRAME, keylessUserData } from '#tests/program';
import { launchProgram } from '#tests/running';
import { tempFolder } from '#tests/temp';

/**
 * The view covers 300 to 940 across and 40 to 520 down. The drag below relies on this: (5, 100)
 * lies outside it and (500, 100) inside.
 */
const BOUNDS = { x: 300, y: 40, width: 640, height: 480 };

const shownIn = (page: Page) => page.frameLocator('iframe');
/**
 * Returns the poll without a matcher, so the caller adds one and awaits it. Polling is needed
 * because the frame may still show the previous artifact.
 */
const textIn = (page: Page, selector = 'body') => expect.poll(() => shownIn(page).locator(selector).innerText());

/**
 * Each source contains the word `Drawn` once, which the test replaces by a numbered one.
 */
const DIAGRAMS = [
  'flowchart LR\n  A[Plan] --> B{Drawn}',
  'sequenceDiagram\n  Ann->>Bob: Drawn',
  'classDiagram\n  Plan <|-- Drawn',
  'mindmap\n  root((Plan))\n    Drawn',
  'gantt\n  dateFormat YYYY-MM-DD\n  Drawn :2030-01-01, 3d',
];

/**
 * In order: text that looks like script tags, a default export beside a variable named `root`, an
 * error while rendering, a syntax error, and an unknown import. The failures must appear as text
 * in the view.
 */
const COMPONENTS: [source: string, text: string][] = [
  ['const App = () => <p>{"</script> <!-- <script>"}</p>', '</script> <!-- <script>'],
  ['const root = 1; export default function Card() { return <p>default {root}</p> }', 'default 1'],
  ['function App() { throw new Error("out of order") }', 'out of order'],
  ['const App = () => <p>', 'SyntaxError'],
  ['import chart from "charts"; const App = chart', 'Cannot import "charts"'],
];

/**
 * Counts in the submit handler of a form, so it works only if the artifact may submit forms to its
 * own script. The type annotation also needs TypeScript to be understood.
 */
const COUNTER = `import { useState } from 'react';
export default function App({ start = 0 }: { start?: number }) {
  const [count, setCount] = useState(start);
  const add = (event) => { event.preventDefault(); setCount(count + 1); };
  return <form onSubmit={add}><button>count {count}</button></form>;
}`;

test('every type is drawn', { timeout: 180_000 }, async () => {
  const { page, call } = await launchProgram({ userData: keylessUserData() });
  const shown = shownIn(page);

  await call(
    artifact.render,
    'html',
    '<!doctype html><html lang="de"><head></head><h1>Grüße</h1><script>document.title = 6 * 7</script>',
  );
  await call(artifact.resize, BOUNDS);
  await textIn(page).toBe('Grüße');
  const facts = await shown
    .locator('html')
    .evaluate((html: HTMLElement) => [html.lang, document.title, document.compatMode]);
  // The language shows that the document's own `html` tag was kept, the title that its script ran,
  // and `CSS1Compat` that the doctype took effect.
  expect(facts).toEqual(['de', '42', 'CSS1Compat']);

  await call(
    artifact.render,
    'svg',
    '<svg viewBox="0 0 9 9" width="2000" height="2000"><circle cx="4.5" cy="4.5" r="4.5" fill="teal"/></svg>',
  );
  // The circle fills its view box, so its box is that of the drawing. A width of 448 in a view of
  // 640 leaves 96 on either side, and 300 + 96 = 396. The declared size of 2000 must not win.
  await expect
    .poll(() => shown.locator('circle').boundingBox())
    .toMatchObject({ x: expect.closeTo(396), width: expect.closeTo(448) });

  const text = '<b>?a=1&copy=2</b>\n  second line';
  await call(artifact.render, 'markdown', text);
  await textIn(page).toBe(text);

  for (const [index, diagram] of DIAGRAMS.entries()) {
    // The number tells this diagram from the previous one, which may still be on view.
    await call(artifact.render, 'mermaid', diagram.replace('Drawn', `Drawn${index}`));
    await shown.locator('.mermaid svg').getByText(`Drawn${index}`).first().waitFor();
  }

  for (const [source, expected] of COMPONENTS) {
    await call(artifact.render, 'jsx', source);
    await textIn(page, '#root').toContain(expected);
  }
  await call(artifact.render, 'react', COUNTER);
  // Enter on the focused button submits the form, which raises the count from 0 to 1.
  await shown.getByText('count 0').press('Enter');
  await textIn(page).toBe('count 1');
});

test('the view follows its panel, starts afresh after a reload, and leaves no file behind', async () => {
  // A temporary folder of its own lets the test count what this program leaves there.
  const temp = tempFolder();
  const { page, call, stop } = await launchProgram({ userData: keylessUserData(), env: { TMPDIR: temp } });
  const frame = page.locator('iframe');
  const place = () => expect.poll(() => frame.boundingBox());

  await call(artifact.render, 'html', '<input>');
  // Fractions are rounded to whole pixels: 10.4 becomes 10, 19.5 becomes 20, 300.2 becomes 300 and
  // 199.9 becomes 200.
  await call(artifact.resize, { x: 10.4, y: 19.5, width: 300.2, height: 199.9 });
  await place().toEqual({ x: 10, y: 20, width: 300, height: 200 });
  await shownIn(page).locator('input').fill('typed');
  await call(artifact.resize, BOUNDS);
  await place().toEqual(BOUNDS);
  // The typed text would be gone if resizing had loaded the document again.
  expect(await shownIn(page).locator('input').inputValue()).toBe('typed');

  // The edge of a panel is dragged across the view.
  await page.locator(FRAME).waitFor();
  await page.evaluate(() => addEventListener('pointerup', ({ x }) => Object.assign(window, { droppedAt: x })));
  await page.mouse.move(5, 100);
  await page.mouse.down();
  // While the button is down the frame must not take the pointer, or the page would never receive
  // the `pointerup` it listens for.
  expect(await page.evaluate(() => document.elementFromPoint(500, 100)?.tagName)).not.toBe('IFRAME');
  // The browser routes the pointer by what it has painted last.
  await page.screenshot();
  await page.mouse.move(500, 100, { steps: 10 });
  await page.mouse.up();
  expect(await page.evaluate('[droppedAt, document.elementFromPoint(500, 100).tagName]')).toEqual([500, 'IFRAME']);

  await call(artifact.hide);
  expect(await frame.count()).toBe(0);
  expect(await page.evaluate(() => document.elementFromPoint(500, 100)?.closest('[data-keyboard-scope]'))).toBeNull();
  // No resize follows, so the bounds from before the hiding must still apply.
  await call(artifact.render, 'html', 'second');
  await textIn(page).toBe('second');
  await place().toEqual(BOUNDS);
  expect(await page.evaluate(() => history.length)).toBeLessThanOrEqual(2);

  await page.reload();
  await call(artifact.resize, BOUNDS);
  expect(await frame.count()).toBe(0);
  // The source outlives the reload although the view does not come back until the next render.
  expect(await call(artifact.getSource)).toBe('second');
  await call(artifact.render, 'html', 'third');
  await textIn(page).toBe('third');
  await place().toEqual(BOUNDS);

  const folders = () => readdirSync(temp).filter((name) => name.startsWith('oskavel-artifact'));
  expect(folders()).toHaveLength(1);
  await stop();
  expect(folders()).toEqual([]);
});

test('in the address mode a window is a pop-up, and a blocked one is a failure', async () => {
  const { page, call, ask } = await launchProgram({ userData: keylessUserData() });
  const [popup] = await Promise.all([page.context().waitForEvent('page'), call(artifact.openInWindow, 'jsx', COUNTER)]);
  await textIn(popup).toBe('count 0');
  expect(await popup.evaluate('[document.title, opener, window.api]')).toEqual(['Artifact — jsx', null, undefined]);

  // The script applies to documents loaded from now on, hence the reload. A blocked `window.open`
  // returns null in the same way.
  await page.addInitScript('window.open = () => null');
  await page.reload();
  expect(await ask(artifact.openInWindow, 'html', 'unseen')).toEqual({
    success: false,
    error: 'Error: The browser has blocked the window. Allow pop-ups for this page and try again.',
  });
});
