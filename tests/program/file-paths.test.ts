/*
 * Checks which paths the page gets for files that are dropped on it or chosen in a file input. In
 * a real window they are the files' own paths; in the address mode they lead to copies in a
 * private folder that disappears when the program stops. `takeFiles` prepares the page once and
 * returns `drop` and `choose`, which send input through a DevTools session and then collect what
 * the page's listeners noted. The window test also checks that a question restores a minimized
 * window.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { PROBED, type Probed, probe } from '#tests/probe';
import { FRAME, keylessUserData } from '#tests/program';
import { killAfterTest, launchProgram } from '#tests/running';
import { tempFolder } from '#tests/temp';
import { startDisplay, startWindowed } from '#tests/windowed';

/** Gives the page a drop zone and a file input. Each action answers the paths that their listener saw. */
async function takeFiles(page: Page) {
  await page.locator(FRAME).waitFor();
  await page.evaluate(() => {
    const seen: string[][] = [];
    const note = (files?: FileList | null) => seen.push([...(files ?? [])].map(window.api.files.getPathForFile));
    const input = Object.assign(document.createElement('input'), { type: 'file', multiple: true });
    document.body.append(input);
    // Emptying the input lets the same files be chosen again, since an unchanged choice fires no
    // `change`. Setting the value from a script fires none either.
    document.body.addEventListener('change', () => {
      note(input.files);
      input.value = '';
    });
    // A browser delivers `drop` only where `dragover` was prevented from its default.
    addEventListener('dragover', (event) => event.preventDefault());
    addEventListener('drop', (event) => note(event.dataTransfer?.files));
    Object.assign(window, { seen });
  });
  const session = await page.context().newCDPSession(page);

  async function seen(): Promise<string[]> {
    // Each action must leave exactly one entry. Taking it out brings the count back to zero for
    // the next action.
    await expect.poll(() => page.evaluate('seen.length')).toBe(1);
    return page.evaluate('seen.pop()');
  }
  return {
    async drop(...files: string[]) {
      const data = { items: [], files, dragOperationsMask: 1 };
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
        await session.send('Input.dispatchDragEvent', { type, x: 200, y: 200, data });
      }
      return seen();
    },
    async choose(...files: string[]) {
      // The protocol sets files on a remote object, so the input is first looked up for its object
      // id.
      const { result } = await session.send('Runtime.evaluate', {
        expression: 'document.querySelector("body > input")',
      });
      await session.send('DOM.setFileInputFiles', { objectId: result.objectId, files });
      return seen();
    },
  };
}

/**
 * Each call uses a new folder, so two files can bear the same name.
 */
function fileWith(name: string, content: Buffer | string): string {
  const path = join(tempFolder(), name);
  writeFileSync(path, content);
  return path;
}

test.runIf(process.platform === 'linux')('in a real window, files have their own paths', async () => {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const program = killAfterTest(await startWindowed(display, { entry: PROBED, userData: keylessUserData() }));
  const { page } = await program.attach();
  await expect.poll(() => probe(program, ({ main }) => main().isFocused())).toBe(true);
  const { drop, choose } = await takeFiles(page);

  // Equal names in different folders show that a path does not come from the name alone. The
  // umlaut, the `ß` and the space must survive as well.
  const paths = [fileWith('Grüße 1.txt', 'a'), fileWith('Grüße 1.txt', 'b')];
  const folder = tempFolder();
  expect(await drop(...paths, folder)).toEqual([...paths, folder]);
  expect(await choose(...paths)).toEqual(paths);
  // A file made by a script has no path on the disk, and a value that is no file has none either:
  // all three give an empty string.
  const others = () => [new File(['a'], 'made.txt'), {}, null].map((it) => window.api.files.getPathForFile(it as File));
  expect(await page.evaluate(others)).toEqual(['', '', '']);

  // A question brings a minimized window back, and takes the keys of a real keyboard.
  await probe(program, ({ main }) => main().minimize());
  await expect.poll(display.windowsShown).toEqual([]);
  const options = { title: '', message: '', detail: '', buttons: ['Yes'], defaultId: 0, cancelId: 1 };
  // `void` keeps the probe from waiting for the answer, which needs a key press that comes later.
  // The answer is left in `notes` instead.
  const ask = ({ dialogs, notes }: Probed, asked: typeof options) =>
    void dialogs.message({ ...asked, type: 'question' }).then((answer) => notes.push(answer));
  await probe(program, ask, options);
  // Each poll presses Return again until the window has the keyboard. The expected `[0]` also
  // shows that further presses add no second answer.
  const pressEnter = () => display.xdotool('key', 'Return').then(() => probe(program, ({ notes }) => notes));
  await expect.poll(pressEnter).toEqual([0]);
  await program.stop();
});

test('in the address mode, files are copied into a private folder that goes at quit', async () => {
  const temp = tempFolder();
  // The temporary folder is taken from TMPDIR on POSIX systems and from TEMP on Windows.
  const { page, stop } = await launchProgram({ userData: keylessUserData(), env: { TMPDIR: temp, TEMP: temp } });
  const { drop, choose } = await takeFiles(page);

  const contents = [randomBytes(5_000_001), Buffer.alloc(0)];
  const originals = contents.map((content, index) => fileWith(`Grüße ${index}.bin`, content));
  const folder = join(tempFolder(), 'folder');
  mkdirSync(folder);
  const dropped = await drop(...originals, folder);
  // The folder was dropped last and has no copy. Removing its empty path leaves just the files for
  // the loop.
  expect(dropped.pop()).toBe('');
  for (const copies of [dropped, await choose(...originals)]) {
    expect(copies.map((copy) => basename(copy))).toEqual(['Grüße 0.bin', 'Grüße 1.bin']);
    expect(copies.map((copy, index) => readFileSync(copy).equals(contents[index]!))).toEqual([true, true]);
  }

  // Each copy lies one folder deeper than the uploads folder, so two steps up from the file lead
  // there.
  const uploads = dirname(dirname(dropped[0]!));
  expect(dirname(uploads)).toBe(temp);
  if (process.platform !== 'win32') expect(statSync(uploads).mode & 0o777).toBe(0o700);
  await stop();
  expect(existsSync(uploads)).toBe(false);
});
