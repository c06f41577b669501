/*
 * Drives the overlays in a browser page with keys and mouse, and checks them by what a user would
 * notice: where the focus is, how many dialogs and menus remain, and what reached the page's own
 * handlers. Overlays are opened by a click or by setting a flag in the page's store, which lets a
 * test choose an order that clicks could not reach through a modal. The page collects its events
 * in `heard`, and some tests compare that list whole, so each test has to begin with it empty.
 */
import { beforeEach, expect, test } from 'vitest';
import { useView } from '#tests/view';

/**
 * The type argument gives the `inPage` callbacks the page's exports. It is erased on compiling, so
 * the page's module does not run in the test's own process.
 */
const view = useView<typeof import('./overlay.test-page')>({
  page: new URL('./overlay.test-page.tsx', import.meta.url),
});

beforeEach(() => view.open());

const button = (name: string) => view.page.getByRole('button', { name, exact: true });
const heard = () => view.inPage((page) => page.heard);
const press = (key: string) => view.page.keyboard.press(key);

/**
 * The lower-case flag also finds the title, "editor" for "Editor", because a role's name is
 * matched without regard to case unless `exact` is set.
 */
async function show(name: 'drawer' | 'editor' | 'palette' | 'approval') {
  await view.inPage(({ useOpen }, name) => useOpen.setState({ [name]: true }), name);
  await view.page.getByRole('dialog', { name }).waitFor();
}

/** The name of the focused control, or "dialog" for a dialog's root. */
function focused() {
  // The dialog is tested first because it has a label of its own. A button has no `ariaLabel` and
  // an empty `labels`, so its text is used: "Deny".
  return view.page.evaluate(() => {
    const element = document.activeElement as HTMLInputElement;
    if (element.role === 'dialog') return 'dialog';
    return element.ariaLabel ?? (element.labels?.[0] ?? element).textContent;
  });
}

/**
 * The focus is read after each key, not once at the end, so a wrong stop in the middle shows up.
 */
async function focusAfter(...keys: string[]) {
  const stops = [];
  for (const key of keys) {
    await press(key);
    stops.push(await focused());
  }
  return stops;
}

const overlayCount = () => view.page.locator('[role="dialog"], [role="menu"]').count();

// The drawer opens last and closes last, and the approval opens second yet closes before the
// palette: the layer decides, not the time of opening.
test('each Escape closes the topmost overlay alone, in whatever order they opened', async () => {
  await view.page.getByLabel('Message').focus();
  for (const name of ['editor', 'approval', 'palette', 'drawer'] as const) await show(name);
  expect(await focused()).toBe('Deny');
  await button('Scope').click();

  const order = [
    view.page.getByRole('menu'),
    ...['Approval', 'Palette', 'Editor', 'Drawer'].map((name) => view.page.getByRole('dialog', { name })),
  ];
  // Of five overlays, the first Escape must leave 5 - 0 - 1 = 4. One that closed two at once would
  // fail here.
  for (const [index, overlay] of order.entries()) {
    // A trial click fails on what is covered or inert.
    await overlay.click({ trial: true });
    expect(await overlay.evaluate((element) => element.contains(document.activeElement))).toBe(true);
    await press('Escape');
    await overlay.waitFor({ state: 'detached' });
    expect(await overlayCount()).toBe(order.length - index - 1);
  }
  expect(await focused()).toBe('Message');
  expect(await heard()).not.toContain('Escape');
  // With nothing open, the key must get through. This also proves that the page's listener works,
  // so its silence before meant something.
  await press('Escape');
  expect(await heard()).toContain('Escape');
});

test('an Escape that a field or an input method takes, or that is held down, closes nothing more', async () => {
  await show('editor');
  await (await view.compose('にほん')).cancel();
  await view.page.getByLabel('Search').press('Escape');
  await show('palette');
  // The second `down` without an `up` is a repeat of the held key. The first closes the palette,
  // and the repeat must not go on to the editor.
  await view.page.keyboard.down('Escape');
  await view.page.keyboard.down('Escape');
  await view.page.keyboard.up('Escape');
  expect([await overlayCount(), await focused()]).toEqual([1, 'Search']);
});

test('a menu in a dialog keeps Tab and the arrows, and Escape returns to its button', async () => {
  await show('editor');
  await button('Editor menu').click();
  expect(await focused()).toBe('Edit');
  // The disabled row "Unavailable" is skipped by Tab and by the arrows, so "Edit" and "More" are
  // the two stops, and both ways wrap around.
  expect(await focusAfter('Tab', 'Tab', 'Shift+Tab')).toEqual(['More', 'Edit', 'More']);
  expect(await focusAfter('ArrowDown', 'ArrowUp', 'ArrowUp')).toEqual(['Edit', 'More', 'Edit']);
  expect(await focusAfter('Escape')).toEqual(['Editor menu']);
  expect(await overlayCount()).toBe(1);
});

test('a press outside closes a menu, but not one in its submenu, and its button toggles it', async () => {
  await button('Frame menu').click();
  await view.page.getByRole('menuitem', { name: 'More' }).click();
  await view.page.getByRole('menuitem', { name: 'Deeper' }).click();
  expect([await heard(), await overlayCount()]).toEqual([['deeper'], 2]);
  await view.page.mouse.click(900, 500);
  expect(await overlayCount()).toBe(0);
  // The second click must close the menu. If its press counted as one outside, the menu would
  // close on the press and open again on the click.
  await button('Frame menu').click();
  await button('Frame menu').click();
  expect(await overlayCount()).toBe(0);
});

test('the focus stays in a dialog, and returns to the button of the menu that opened it', async () => {
  await button('Frame menu').click();
  await press('Enter');
  expect(await focused()).toBe('Name');
  expect(await focusAfter('Shift+Tab', 'Shift+Tab', 'Tab')).toEqual(['Close', 'Save', 'Close']);
  // The focus is polled because the dialog looks for a lost focus only in the next animation
  // frame.
  for (const name of ['Disable me', 'Remove me']) {
    await button(name).click();
    await expect.poll(focused).toBe('dialog');
  }
  await button('Dismiss').click();
  expect(await heard()).toContain('dismissed');
  expect(await focusAfter('Escape')).toEqual(['Frame menu']);
});

test('a dialog without controls holds the focus, and hands it to the composer when its opener is gone', async () => {
  await button('Open the drawer').click();
  expect(await focusAfter('Tab', 'Shift+Tab', 'Escape')).toEqual(['dialog', 'dialog', 'Message']);
});

test('a busy form is sent once', async () => {
  await show('editor');
  await press('Enter');
  await press('Enter');
  expect(await heard()).toEqual(['save']);
});

test('the backdrop closes only when press and release both hit it, and the field is left first', async () => {
  await show('editor');
  const { mouse } = view.page;
  const field = (await view.page.getByLabel('Name').boundingBox())!;
  const inside = [field.x + 5, field.y + 5] as const;
  const outside = [20, 400] as const;
  // Neither drag may close the dialog or take the focus from "Name". Only the full click
  // afterwards closes it, and by then the field must have heard that it was left.
  for (const [from, to] of [
    [inside, outside],
    [outside, inside],
  ] as const) {
    await mouse.move(from[0], from[1]);
    await mouse.down();
    await mouse.move(to[0], to[1]);
    await mouse.up();
  }
  expect([await overlayCount(), await focused()]).toEqual([1, 'Name']);
  await mouse.click(...outside);
  expect([await overlayCount(), await heard()]).toEqual([0, ['left the field']]);
});

test('confirmations are asked in turn, over a palette and under an approval', async () => {
  await show('palette');
  // This is not awaited yet, since it settles only when all three questions are answered below.
  const answers = view.inPage(({ confirmAction }) => Promise.all(['One?', 'Two?', 'Three?'].map(confirmAction)));
  await view.page.getByRole('dialog', { name: 'One?' }).waitFor();
  await show('approval');
  await button('Deny').click();
  expect(await focused()).toBe('Cancel');
  await press('Enter');
  // The second click of the pair must not answer "Three?", which takes the place of "Two?".
  await button('OK').dblclick();
  await view.page.getByRole('dialog', { name: 'Three?' }).waitFor();
  await press('Escape');
  expect(await answers).toEqual([false, true, false]);
  expect(await focused()).toBe('Command');
});

test('an artifact lies over a drawer, and inert under a dialog that was open before it came', async () => {
  await show('drawer');
  await show('editor');
  await view.page.evaluate(async () => {
    await window.api.artifact.render('html', '<p>An artifact</p>');
    await window.api.artifact.resize({ x: 800, y: 100, width: 400, height: 400 });
  });
  const frame = view.page.locator('iframe');
  await frame.waitFor();
  const isInert = () => frame.evaluate((element) => element.closest('[inert]') !== null);
  // The point lies inside the artifact, which spans 800 to 1200 across and 100 to 500 down. The
  // editor's backdrop covers it until Escape.
  const onTop = () => view.page.evaluate(() => document.elementFromPoint(1100, 150)?.tagName);
  expect([await isInert(), await onTop()]).toEqual([true, 'DIV']);
  await press('Escape');
  expect([await isInert(), await onTop()]).toEqual([false, 'IFRAME']);
});

test('arguments of five megabytes are all there, and End reaches their last line', async () => {
  // A line counts 12 UTF-16 units, as the emoji takes two, so 400,000 lines make the 4,800,000
  // expected below.
  await view.inPage(({ useOpen }) => useOpen.setState({ patch: '+ a line 😀\n'.repeat(400_000) }));
  await show('approval');
  const box = view.page.locator('pre');
  expect(await box.evaluate((pre) => JSON.parse(pre.textContent).patch.length)).toBe(4_800_000);
  await box.press('End');
  const endIsInView = (pre: Element) =>
    pre.lastElementChild!.getBoundingClientRect().bottom <= pre.getBoundingClientRect().bottom;
  await expect.poll(() => box.evaluate(endIsInView)).toBe(true);
});
