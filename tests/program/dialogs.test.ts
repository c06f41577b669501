/*
 * Drives the folder, file, save and message dialogs of the running program through its page, with
 * keys, mouse and typed text, and compares each answer with the expected path, list or button
 * index. `launch` starts the program with a fresh temporary folder as the user's home. `show` asks
 * for a dialog inside the program's process and returns a promise, so a test first acts on the
 * page and then awaits the answer. What the page shows is polled, since it follows the program
 * with a delay. Order matters within a test: a file or folder dialog starts in the folder where
 * the one before it ended.
 */
import { chmodSync, existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { Dialogs, MessageOptions } from '#platform';
import { revealDialogs } from '#tests/dialogs';
import { PROBED, probe } from '#tests/probe';
import { FRAME, keylessUserData } from '#tests/program';
import { launchProgram } from '#tests/running';
import { tempFolder } from '#tests/temp';

/**
 * Serves as a folder name and as part of a message. Parsed as HTML it would become an image
 * without text, so finding it in the inner text proves that it is shown as plain characters.
 */
const MARKUP = '<img src=x onerror=alert(1)>';
/**
 * An answer is an index into `buttons`. Enter on the untouched dialog and cancelling both give 0,
 * so an answer of 1 proves that the second button was really reached.
 */
const QUESTION: MessageOptions = {
  type: 'warning',
  title: 'Add local connector?',
  message: `"${MARKUP}" will run a local command on your machine every time it connects:`,
  detail: 'npx some-server --root ~/works\n\nOnly approve connectors you trust.',
  buttons: ['Cancel', 'Run this command'],
  defaultId: 0,
  cancelId: 0,
};

/** The program with these files in its user's home; a path that ends in a slash is a folder. */
async function launch(paths: string[] = [], { revealed = true } = {}) {
  const home = tempFolder();
  for (const path of paths) {
    // For `works/notes.txt` this makes `works`, and the next line adds an empty file. `recursive`
    // also accepts a folder that exists already, which 10,000 files in one folder need.
    mkdirSync(join(home, path.endsWith('/') ? path : dirname(path)), { recursive: true });
    if (!path.endsWith('/')) writeFileSync(join(home, path), '');
  }
  // Node takes the home folder from HOME on POSIX systems and from USERPROFILE on Windows, so both
  // are set.
  const program = await launchProgram({
    entry: PROBED,
    userData: keylessUserData(),
    env: { HOME: home, USERPROFILE: home },
  });
  const { page } = program;
  // This has to precede the first dialog, because it cancels one that is open, as the reload test
  // shows. The focus test leaves it out to check what page scripts can reach of an unrevealed
  // dialog.
  if (revealed) await revealDialogs(page);
  await page.locator(FRAME).waitFor();

  // Without `exact`, Playwright matches any part of a name, so `Name` would also find `Name of the
  // new folder`.
  const field = (name: string) => page.getByRole('textbox', { name, exact: true });
  const row = (name: string) => page.getByRole('listbox').getByRole('option', { name, exact: true });
  return {
    ...program,
    home,
    field,
    row,
    // Dialogs hang beside the body, directly under the root element. Leaving out the body keeps
    // the program's own buttons from matching.
    button: (name: string) => page.locator('html > :not(body)').getByRole('button', { name, exact: true }),
    rows: () => expect.poll(() => page.getByRole('listbox').getByRole('option').allInnerTexts()),
    problem: () => expect.poll(() => page.getByRole('dialog').getByRole('alert').innerText()),
    // An empty `folder` stands for the home folder itself, since joining an empty part changes
    // nothing.
    isIn: (folder: string) => expect.poll(() => field('Path').inputValue()).toBe(join(home, folder)),
    async press(...keys: string[]) {
      for (const key of keys) await page.keyboard.press(key);
    },
    // The function travels to the program as source text and cannot see variables of this test.
    // The name and options therefore go along as a JSON argument.
    show<Name extends keyof Dialogs>(name: Name, options: Parameters<Dialogs[Name]>[0]) {
      return probe(program, ({ dialogs }, { name, options }) => dialogs[name](options as never), { name, options });
    },
  };
}

test('a folder is chosen with the keys, from a typed path, or newly made', async () => {
  // The numbers tell natural order from text order, which would put `app 10` before `app 9`. The
  // text file must not turn up in a list of folders.
  const paths = ['works/app 10/', 'works/app 9/src/', 'works/notes.txt', '.config/', `${MARKUP}/`];
  const { page, home, show, press, rows, isIn, field, button, problem } = await launch(paths);
  // The first link leads to a folder and is listed like one. The second leads nowhere and is
  // missing from the list.
  symlinkSync(join(home, 'works'), join(home, 'linked'));
  symlinkSync(join(home, 'nowhere'), join(home, 'broken'));

  let answer = show('openFolder', {});
  await rows().toEqual([MARKUP, 'linked', 'works']);
  expect(await button('New folder').count()).toBe(0);
  await press('Control+h');
  await rows().toContain('.config');
  // ArrowDown enters the list, the letter jumps to `works`, and Enter opens it instead of
  // answering.
  await press('ArrowDown', 'w', 'Enter');
  await rows().toEqual(['app 9', 'app 10']);
  await press('ArrowDown', 'Enter');
  await isIn('works/app 9');
  await press('Backspace');
  await isIn('works');
  // Going up leaves the marker on `app 9`, the folder just left, so one step down reaches `app
  // 10`. Control+Enter answers with that row without opening it.
  await press('ArrowDown', 'Control+Enter');
  expect(await answer).toBe(join(home, 'works/app 10'));

  answer = show('openFolder', {});
  await isIn('works');
  // Arrives without key events, as a paste does. The answer shows that the outer spaces, the
  // quotes and the last slash are dropped and that `~` becomes the home folder.
  await page.keyboard.insertText(' "~/works/app 9/" ');
  await button('Choose').click();
  expect(await answer).toBe(join(home, 'works/app 9'));

  answer = show('openFolder', { title: 'Where to clone', create: true });
  await page.getByRole('dialog', { name: 'Where to clone' }).waitFor();
  await isIn('works/app 9');
  await button('Home folder').click();
  await isIn('');
  await button('New folder').click();
  // The two refused names leave the field open for another try. The empty text at the end means
  // that the last refusal is gone and `clones` was accepted.
  for (const [name, said] of [
    ['../out', 'A folder cannot be named “../out”.'],
    ['works', `${join(home, 'works')} exists already.`],
    ['clones', ''],
  ] as const) {
    await field('Name of the new folder').fill(name);
    await press('Enter');
    await problem().toBe(said);
  }
  await button('Choose “clones”').click();
  expect(await answer).toBe(join(home, 'clones'));
  expect(existsSync(join(home, 'clones'))).toBe(true);
});

test('what cannot be opened is said, and is no answer', async () => {
  const { home, show, press, isIn, field, problem, ...program } = await launch(['locked/', 'notes.txt']);
  const answer = show('openFolder', {});
  await isIn('');
  // All refusals happen in one dialog, whose answer stays pending until Escape. The `%` stands for
  // the full path, so `gone` gives the path of `gone` in the home folder, followed by `does not
  // exist.`
  const refuses = async (name: string, said: string) => {
    await field('Path').fill(`~/${name}`);
    await press('Control+Enter');
    await problem().toBe(said.replace('%', join(home, name)));
  };
  await refuses('gone', '% does not exist.');
  await refuses('notes.txt', '% is not a folder.');
  chmodSync(join(home, 'locked'), 0);
  // Root may read a folder whatever its mode, so a program that runs as root first takes another
  // effective user. Windows has no `geteuid`, and there nothing happens.
  await probe(program, () => process.geteuid?.() === 0 && process.seteuid?.(65534));
  await refuses('locked', 'You have no permission to open %.');
  chmodSync(join(home, 'locked'), 0o700);
  await press('Escape');
  expect(await answer).toBeNull();
});

test('several files are opened through a filter, also out of 10,000', async () => {
  const many = Array.from({ length: 10_000 }, (_, index) => `many/${index}.md`);
  const { page, home, show, press, rows, row, button, isIn } = await launch(['a.md', 'b.MD', 'c.bin', ...many]);
  const filters = [
    { name: 'Supported', extensions: ['md'] },
    { name: 'All files', extensions: ['*'] },
  ];
  const inHome = (...names: string[]) => names.map((name) => join(home, name));

  let answer = show('openFiles', { filters });
  // Folders stay listed under any filter and come first. The extension is compared without regard
  // to case, which lets `b.MD` in and keeps `c.bin` out.
  await rows().toEqual(['many', 'a.md', 'b.MD']);
  expect(await button('Open').isDisabled()).toBe(true);
  await page.getByRole('dialog').getByRole('combobox').selectOption('All files');
  await row('a.md').click();
  await row('c.bin').click({ modifiers: ['ControlOrMeta'] });
  await button('Open').click();
  expect(await answer).toEqual(inHome('a.md', 'c.bin'));

  answer = show('openFiles', { filters });
  await row('many').dblclick();
  await rows().toContain('0.md');
  // End marks `9999.md` and Shift+ArrowUp adds `9998.md`. The answer follows the order of the
  // list, not the order of marking.
  await press('End', 'Shift+ArrowUp');
  await rows().toContain('9999.md');
  // Only a part of the 10,000 rows exists in the page at a time, so a row far away cannot be
  // located before the list has moved there.
  expect(await page.getByRole('listbox').getByRole('option').count()).toBeLessThan(100);
  await press('Enter');
  expect(await answer).toEqual(inHome('many/9998.md', 'many/9999.md'));

  answer = show('openFiles', {});
  await isIn('many');
  await press('ArrowDown');
  // Text typed while the list has the focus goes to the path. The line break counts as Enter, and
  // `many/..` cancels itself out.
  await page.keyboard.type('~/many/../c.bin\n');
  expect(await answer).toEqual(inHome('c.bin'));
});

test('saving adds the extension, and asks before it replaces a file', async () => {
  const { page, home, show, press, button, field, isIn, problem } = await launch(['report.md', 'papers/']);
  const options = { name: 'report.md', filters: [{ name: 'Markdown', extensions: ['md'] }] };

  let answer = show('saveFile', options);
  await isIn('');
  // `report` becomes `report.md`, which exists, so a question follows. Enter there declines and
  // returns to the save dialog with its answer still pending; the next Enter brings the question
  // again.
  await field('Name').fill('report');
  await press('Enter');
  await page.getByRole('alertdialog').waitFor();
  await press('Enter');
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  await press('Enter');
  await button('Replace').click();
  expect(await answer).toBe(join(home, 'report.md'));

  answer = show('saveFile', options);
  await isIn('');
  await page.keyboard.type('second');
  // The misspelt folder is refused, but the name typed before survives: the final path still ends
  // in `second.md`.
  await field('Path').fill('~/papres');
  await button('Save').click();
  await problem().toMatch(/papres does not exist/);
  await field('Path').fill('~/papers');
  await button('Save').click();
  expect(await answer).toBe(join(home, 'papers/second.md'));
});

test('a dialog holds the focus and the keys, and gives them back', async () => {
  const { page, show, press } = await launch([], { revealed: false });
  // The listener captures on the window, ahead of the elements, and collects each key it sees in
  // the title. A key that leaked out of the dialog would remain visible there.
  await page.evaluate(() => {
    const field = document.body.appendChild(document.createElement('textarea'));
    field.focus();
    addEventListener('keydown', ({ key }) => field.setAttribute('title', field.title + key), true);
  });
  const focused = () => page.evaluate(() => document.activeElement?.tagName);

  const answer = show('message', QUESTION);
  // A script outside a shadow tree sees its host as the focused element, here a DIV. The null on
  // the next line shows that the root is closed to it.
  await expect.poll(focused).toBe('DIV');
  expect(await page.evaluate(() => document.activeElement?.shadowRoot)).toBeNull();
  await page.evaluate(() => document.querySelector<HTMLElement>('body > textarea')?.focus());
  // Once round the two buttons and the text, and one further.
  await press('Control+k', 'x', 'Tab', 'Tab', 'Tab', 'Tab', 'Enter');
  // With three stops, four Tabs equal one: from Cancel, where the focus starts, to `Run this
  // command`, index 1. The page's own call to `focus` did not divert the keys.
  expect(await answer).toBe(1);

  await press('y');
  expect(
    await page.locator('body > textarea').evaluate((field: HTMLTextAreaElement) => [field.value, field.title]),
  ).toEqual(['y', 'y']);
});

test('only the user answers a message, one at a time', async () => {
  const { page, show, press, button } = await launch();
  const answers = ['First', 'Second', 'Third'].map((title) => show('message', { ...QUESTION, title }));
  const shown = () =>
    expect.poll(() => page.getByRole('alertdialog').evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel)));

  await shown().toEqual(['First']);
  expect(await page.getByRole('alertdialog').innerText()).toContain(MARKUP);
  // Events made by a script are marked as untrusted, and none of them may answer. `composed` lets
  // the key events leave the shadow tree, so listeners further out get them too.
  await button('Run this command').evaluate((run: HTMLButtonElement) => {
    run.focus();
    run.click();
    for (const key of ['Enter', 'Escape']) run.dispatchEvent(new KeyboardEvent('keydown', { key, composed: true }));
  });
  await shown().toEqual(['First']);
  await page.keyboard.down('Enter');
  await shown().toEqual(['Second']);
  // A second press without a release counts as a repeat of a held key. It must not answer
  // `Second`, which would give 0 through the default button instead of the 1 expected below.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await button('Run this command').click();
  await shown().toEqual(['Third']);
  await press('Enter');
  expect(await Promise.all(answers)).toEqual([1, 1, 0]);
});

test('a dialog whose page reloads or goes away is cancelled', async () => {
  const { page, show, ...program } = await launch();
  const reloaded = show('openFolder', {});
  await page.getByRole('dialog').waitFor();
  await revealDialogs(page);
  expect(await reloaded).toBeNull();

  // No button has index 7, so this answer can only come from cancelling.
  const replaced = show('message', { ...QUESTION, cancelId: 7 });
  await page.getByRole('alertdialog').waitFor();
  const next = await page.context().newPage();
  await next.goto(page.url());
  expect(await replaced).toBe(7);
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });

  const abandoned = [show('openFiles', {}), show('saveFile', { name: 'a', filters: [] })];
  // The dialogs of this page are not revealed, so locators cannot look into them. Focus that has
  // left the body tells that one is open.
  await next.waitForFunction(() => document.activeElement !== document.body);
  await next.close();
  expect(await Promise.all(abandoned)).toEqual([[], null]);
  // With the page gone, nobody can answer, and the message returns its `cancelId` at once.
  expect(await show('message', QUESTION)).toBe(0);
  expect(program.output()).not.toMatch(/unhandled/i);
});
