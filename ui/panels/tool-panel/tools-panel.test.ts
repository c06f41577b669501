/*
 * Drives the workspace panel in a real page: its tabs, the file tree, the file preview and the
 * artifacts. Each test starts a new task, opens resources through the interface or through the
 * page's own functions, and reads the result from roles, labels and sizes. What the page asks of
 * the back end is checked through the calls that the view has recorded. Changes that take time to
 * appear are polled rather than read once.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { artifact, files, tools } from '#bridge';
import { usePanelView } from '../fixtures/panel-view';

const { view, open, select, newTask, panel, button, tab, toasts, focusedName, writeFiles } = usePanelView();

const tabs = () => view.page.getByRole('tablist', { name: 'Workspace resources' }).getByRole('tab').allTextContents();
const preview = () => panel().getByLabel('File preview');
const openArtifact = (type: string, source: string) =>
  view.page.evaluate(([type, source]) => window.__openArtifact?.(type!, source!), [type, source]);
const openFile = (path: string, line?: number) =>
  view.inPage(({ openWorkspaceFile }, { path, line }) => openWorkspaceFile(path, line), { path, line });

// The order matters: the tabs are expected in the order in which they were opened, and the steps
// below count on Files being the first and the artifact the last.
test('tabs are moved through and closed by keys, and are the same after a restart', async () => {
  writeFiles({ 'notes.txt': 'Notes' });
  const task = await newTask();
  await open(task, 'files');
  const add = view.page.getByRole('button', { name: 'Add workspace tab' });
  await add.click();
  await view.page.getByRole('menuitem', { name: 'Plan' }).click();
  // Choosing from the menu has to move the focus into the panel's body, not leave it on the menu's
  // button.
  await expect.poll(() => panel().evaluate((body) => body.contains(document.activeElement))).toBe(true);
  await openFile('notes.txt');
  await openArtifact('html', '<p>Drawn</p>');
  await expect.poll(tabs).toEqual(['Files', 'Plan', 'notes.txt', 'html artifact']);

  // From the last tab the arrow wraps round to the first, Files. Its tree has a button for
  // notes.txt, which shows that the body has changed as well.
  await tab('html artifact').press('ArrowRight');
  await button('notes.txt').waitFor();
  await view.page.keyboard.press('Delete');
  await expect.poll(focusedName).toBe('Plan');

  await view.restart();
  await select(task);
  // Files was closed before the restart, so it must not come back.
  await expect.poll(tabs).toEqual(['Plan', 'notes.txt', 'html artifact']);
  // The names are read once, before the first tab is closed, so the loop does not depend on a list
  // that shrinks under it.
  for (const name of await tabs()) await tab(name).press('Delete');
  expect(await focusedName()).toBe('Add workspace tab');
  await view.page.getByRole('region', { name: 'Workspace' }).getByText('Open a file, page, artifact').waitFor();
});

test('the tree lists a folder once, draws few of its rows, and the arrow keys go past them', async () => {
  // The names are padded with zeros so that their order as text is their order as numbers, which
  // the count of key presses below needs.
  const names = Array.from({ length: 400 }, (_, index) => `f${String(index).padStart(3, '0')}.txt`);
  writeFiles(Object.fromEntries(names.map((name) => [`many/${name}`, name])));
  await open(await newTask(), 'files');
  await button('many').click();
  await button('f000.txt').waitFor();
  // Two clicks close the folder and open it again. Its files must come back without a second
  // request, which the count of the recorded calls proves.
  await button('many').dblclick();
  await button('f000.txt').waitFor();
  expect(view.sent(files.listDir).filter(([path]) => path.endsWith('many'))).toHaveLength(1);
  expect(await panel().getByRole('listitem').count()).toBeLessThan(60);

  // The focus starts on the folder, so the first press reaches f000.txt and the 70th f069.txt.
  // That is further than the fewer than 60 rows drawn at first, so rows must be drawn as the focus
  // moves. Each file holds its own name, by which the preview is recognised.
  for (let row = 0; row < 70; row++) await view.page.keyboard.press('ArrowDown');
  await view.page.keyboard.press('Enter');
  await preview().getByText('f069.txt').waitFor();
});

test('a file opens at its line, is copied exactly, and tells when it is too large', async () => {
  // Index 99, 199 and so on up to 899 are empty lines, and the others begin with a tab; both are
  // easily lost in a copy.
  const lines = Array.from({ length: 900 }, (_, index) => (index % 100 === 99 ? '' : `\tline ${index + 1}`));
  // One line is 15,001 UTF-16 units long, and each repeat of five units ends in a surrogate pair.
  // Were the line drawn or copied in pieces, a cut within a pair would spoil the comparison below.
  const text = lines.with(450, `x${'ab 😀'.repeat(3000)}`).join('\n');
  writeFiles({ 'long.txt': text, 'large.txt': 'x'.repeat(2_000_001) });
  await open(await newTask());
  const scrolled = () => expect.poll(() => preview().evaluate((box) => box.scrollTop));

  await openFile('./long.txt', 120);
  await panel().getByText('Line 120', { exact: true }).waitFor();
  await scrolled().toBe(2380);
  // The same file by its absolute path has to scroll the tab that is open, not add a second one.
  await openFile(join(view.workspace, 'long.txt'), 700);
  await scrolled().toBe(13_980);
  // The last of the 900 lines is empty, so 899 rows are counted. The very long line takes one row
  // like the others.
  expect(await preview().evaluate((box) => box.scrollHeight)).toBe(899 * 20 + 16);
  expect(await tabs()).toEqual(['long.txt']);

  await preview().click();
  await view.page.keyboard.press('ControlOrMeta+a');
  await view.page.keyboard.press('ControlOrMeta+c');
  expect(await view.page.evaluate(() => navigator.clipboard.readText())).toBe(text);

  // One character more than two million is refused, although both sizes read 2.0 MB once rounded.
  await openFile('large.txt');
  await panel().getByText('File too large (2.0 MB). Cap is 2.0 MB.').waitFor();
});

test('an artifact stays on its region whatever moves, and beneath an approval', async () => {
  await open(await newTask());
  const picture = view.page.locator('iframe');
  const region = panel().getByRole('region', { name: 'Artifact preview' });
  async function expectOnRegion(): Promise<void> {
    await expect
      .poll(async () => {
        // Either box is null while its element is missing, and the poll then tries again. One
        // pixel of difference is allowed because the bounds are rounded to whole pixels before
        // they are sent.
        const [is, should] = [await picture.boundingBox(), await region.boundingBox()];
        const sides = ['x', 'y', 'width', 'height'] as const;
        return is && should && sides.every((side) => Math.abs(is[side] - should[side]) <= 1);
      })
      .toBe(true);
  }

  // The text inside the drawn diagram is awaited first, so that the frame is known to have
  // rendered before its place is compared.
  await openArtifact('mermaid', 'flowchart LR\n  A[Plan] --> B[Drawn]');
  await view.page.frameLocator('iframe').locator('svg').getByText('Drawn').waitFor();
  await expectOnRegion();
  await view.resize({ width: 1500, height: 800 });
  await expectOnRegion();
  await view.page.getByRole('button', { name: 'Collapse panel' }).click();
  // The picture lies outside the panel's own elements, so collapsing the panel has to take it away
  // explicitly.
  await picture.waitFor({ state: 'detached' });
  await view.page.getByRole('button', { name: 'Expand artifacts panel' }).click();
  await expectOnRegion();
  // At this width the panel becomes a dialog, which moves the region without any action on the
  // artifact.
  await view.resize({ width: 700, height: 600 });
  await view.page.getByRole('dialog', { name: 'Workspace panel' }).waitFor();
  await expectOnRegion();

  view.refuseNext(artifact.openInWindow, 'The browser has blocked the window.');
  await button('Open in window').click();
  await expect.poll(toasts).toEqual(['The browser has blocked the window.']);

  view.answer(tools.respondToApproval, () => null);
  await view.push(tools.onApprovalRequired, {
    ...{ callId: 'call', toolId: 'ship', name: 'ship', serverId: 'github', providerKind: 'mcp' },
    ...{ risks: ['destructive'], args: {} },
  });
  // A trial fails when anything lies over the button.
  await view.page.getByRole('button', { name: 'Deny' }).click({ trial: true });
});

test('an artifact that is gone says so, and is not rendered', async () => {
  await open(await newTask());
  // No artifact has this id, so the tab exists without anything behind it.
  await view.inPage(({ useUiStore }) => useUiStore.getState().openWorkspaceResource('artifact', 'gone', 'Gone'));
  await panel().getByText('unknown artifact: gone Close this tab and reopen the artifact to retry.').waitFor();
  expect([await button('Copy source').isDisabled(), view.sent(artifact.render)]).toEqual([true, []]);
});
