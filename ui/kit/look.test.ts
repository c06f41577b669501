/*
 * Opens the sheet of primitives in a real browser and checks what only a browser can tell: fonts,
 * overflow, contrast, theme values, and how labels, tabs and the resize handle answer to mouse and
 * keys. Each test starts from a newly opened sheet of the same size. Calls that need the sheet's
 * own exports run inside the page through `view.inPage`, while hover and focus are forced over the
 * DevTools protocol.
 */
import { beforeEach, expect, test } from 'vitest';
import { useView } from '#tests/view';
import { THEME_PRESETS } from './theme/presets';

/**
 * `typeof import` is erased on compiling, so the test borrows the types of the sheet's exports
 * without running the sheet outside the browser.
 */
const view = useView<typeof import('./look.test-page')>({ page: new URL('./look.test-page.tsx', import.meta.url) });
const MODES = ['dark', 'light'] as const;

beforeEach(async () => {
  await view.resize({ width: 1440, height: 1760 });
  await view.page.emulateMedia({ reducedMotion: 'reduce' });
  await view.open();
  // This is the fallback for the card that throws, so once it shows, the sheet has been rendered.
  await view.page.getByText('This panel cannot be shown.').waitFor();
});

/**
 * The callback runs in the page and cannot see variables of the test, so the id and mode travel as
 * an argument.
 */
function showTheme(id: string, mode: 'dark' | 'light') {
  return view.inPage(({ applyThemePreset, getPreset }, theme) => applyThemePreset(getPreset(theme.id), theme.mode), {
    id,
    mode,
  });
}

/** Holds elements in a state, as the browser's inspector does. */
async function force(selector: string, forcedPseudoClasses: string[]) {
  // The session is not detached, because the forced states last only as long as it does.
  const session = await view.page.context().newCDPSession(view.page);
  await session.send('DOM.enable');
  await session.send('CSS.enable');
  const { root } = await session.send('DOM.getDocument');
  const { nodeIds } = await session.send('DOM.querySelectorAll', { nodeId: root.nodeId, selector });
  await Promise.all(nodeIds.map((nodeId) => session.send('CSS.forcePseudoState', { nodeId, forcedPseudoClasses })));
}

test('the sheet is drawn in the bundled fonts, and no long name makes it scroll sideways', async () => {
  await force('[data-force="hover"], :has(> [data-force="hover"])', ['hover']);
  await force('[data-force="focus"]', ['focus', 'focus-visible']);
  await force(':has(> [data-force="focus"])', ['focus-within']);
  const fonts = await view.page.evaluate(async () =>
    [...(await document.fonts.ready)].filter((font) => font.status === 'loaded').map((font) => font.family),
  );
  // Equal sets fail both ways: when a bundled font was not loaded and when another one was.
  // Several faces of one family count once.
  expect(new Set(fonts)).toEqual(new Set(['Inter Variable', 'JetBrains Mono Variable']));
  for (const mode of MODES) {
    await showTheme('tolvane-blue', mode);
    await view.screenshot(`kit-${mode}`);
  }
  await view.resize({ width: 800, height: 600 });
  expect(await view.page.evaluate(() => document.documentElement.scrollWidth)).toBeLessThanOrEqual(800);
});

test.each(['at rest', 'hovered'])('every text reaches 4.5:1 in all themes, %s', async (state) => {
  if (state === 'hovered') await force('body *', ['hover']);
  // Collects failures over all themes and modes, so one run names them all.
  const faint = new Set<string>();
  for (const { id } of THEME_PRESETS) {
    for (const mode of MODES) {
      await showTheme(id, mode);
      const contrasts = await view.inPage(({ textContrasts }) => textContrasts());
      // Without this, a sheet that yields no text at all would pass.
      expect(contrasts).not.toEqual([]);
      for (const { text, ratio } of contrasts) if (ratio < 4.5) faint.add(`${id} ${mode} ${text} ${ratio.toFixed(2)}`);
    }
  }
  expect([...faint]).toEqual([]);
});

test('a theme is written onto the document', async () => {
  await showTheme('tolvane-viridis', 'light');
  const written = await view.page.evaluate(() => {
    const { style, dataset } = document.documentElement;
    const values = ['--bg-tertiary', '--accent-foreground', 'color-scheme'].map((name) => style.getPropertyValue(name));
    return [...values, dataset.themePreset, dataset.themeMode];
  });
  expect(written).toEqual(['#f2fdfc', '#ffffff', 'light', 'tolvane-viridis', 'light']);
});

test('labels name and work their controls, and the wheel leaves a number alone', async () => {
  const { page } = view;
  await page.getByText('With a switch').click();
  expect(await page.getByRole('switch', { name: 'With a switch' }).isChecked()).toBe(false);
  await page.getByText('And a line that explains it.').click();
  expect(await page.getByRole('checkbox', { name: 'With a label', exact: true }).isChecked()).toBe(true);

  await view.resize({ width: 1440, height: 900 });
  const number = page.getByRole('spinbutton', { name: 'Watchdog' });
  // The click gives the field the focus, since a browser may change a number by wheel only then.
  // Waiting for the page to scroll proves that the wheel has arrived before the value is read.
  await number.click({ position: { x: 5, y: 5 } });
  await page.mouse.wheel(0, 100);
  await expect.poll(() => page.evaluate(() => scrollY)).toBeGreaterThan(0);
  expect(await number.inputValue()).toBe('60');
});

test('tabs follow the arrow keys round the ends, and Delete closes one', async () => {
  const { page } = view;
  // Matches only a tab that is both selected and focused, so the two have to move together.
  const selected = () => page.locator('[role="tab"][aria-selected="true"]:focus').textContent();
  await page.getByRole('tab', { name: 'Files' }).focus();
  await page.keyboard.press('ArrowLeft');
  expect(await selected()).toBe('delivery-attempts.migration.sql');
  await page.keyboard.press('ArrowRight');
  expect(await selected()).toBe('Files');
  await page.keyboard.press('Delete');
  expect(await page.getByRole('tab').allTextContents()).toEqual(['Plan', 'delivery-attempts.migration.sql']);
});

test('a resize stops at its bounds and ends when the window loses the focus', async () => {
  const { page } = view;
  const handle = page.getByRole('separator', { name: 'Panel height' });
  const size = () => handle.getAttribute('aria-valuenow');
  const { x, y } = (await handle.boundingBox())!;
  await page.mouse.move(x + 10, y + 3);
  await page.mouse.down();
  // From y + 3 to y - 27 is 30 pixels up, so 200 grows to 230. The next move would reach 503 and
  // is held at 260.
  await page.mouse.move(x + 10, y - 27);
  await expect.poll(size).toBe('230');
  await page.mouse.move(x + 10, y - 300);
  await expect.poll(size).toBe('260');

  await page.evaluate(() => dispatchEvent(new Event('blur')));
  await expect.poll(() => page.evaluate(() => document.body.style.cursor)).toBe('');
  // If the drag were still live, this move would shrink the panel. The arrow key then shows that
  // it did not: one step of 20 leads from 260 to 240.
  await page.mouse.move(x + 10, y + 50);
  await page.mouse.up();
  await handle.press('ArrowDown');
  expect(await size()).toBe('240');
  await handle.press('Home');
  expect(await size()).toBe('200');
});
