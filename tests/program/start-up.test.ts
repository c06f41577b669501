/*
 * Starts whole programs and back ends and checks how they begin, share a data folder and end. Most
 * checks look from outside, at the page, the exit code, the printed output and the files on disk;
 * a probe runs a function inside the program where that is not enough. The first test depends on
 * its order, since one user data folder passes from a running program to a second back end and,
 * after the stop, to a third.
 */
import { existsSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { app, conversation } from '#bridge';
import { separateFolders } from '#tests/commands';
import { REPOSITORY } from '#tests/fakes/desktop';
import { PROBED, probe } from '#tests/probe';
import { drive, FRAME, openPage } from '#tests/program';
import { launchBackEnd, launchProgram } from '#tests/running';
import { tempFolder } from '#tests/temp';

test('in the address mode the program outlives its page, shows what nobody handled, and ends in order', async () => {
  const program = await launchProgram({ entry: PROBED });
  const { page, userData } = program;
  await page.locator(FRAME).waitFor();
  const { port } = new URL(page.url());

  // The note is left inside the program, so it survives the closing of the page. Exactly one is
  // expected later, for the page opened at the next address.
  await probe(program, ({ windows, notes }) => void windows.onPageStarted(() => notes.push('started')));
  await page.close();
  const next = drive(await openPage(program.browser, await program.nextAddress()));
  await next.call(app.getDataDir);
  expect(await probe(program, ({ notes }) => notes)).toEqual(['started']);

  // The rejection happens inside the program and nothing there handles it, so the new page can
  // only show it if the program stayed alive and passed it on.
  await probe(program, () => void Promise.reject(new Error('nobody caught this')));
  await next.page.getByText('Unhandled error: nobody caught this').waitFor();

  // A second back end on the same data ends by itself with code 0. The write-ahead log must still
  // be there, since the first program has the database open. SQLite removes that file when the
  // last connection closes properly, which the check after the stop relies on.
  expect(await (await launchBackEnd({ userData })).exited).toBe(0);
  expect(existsSync(join(userData, 'oskavel.db-wal'))).toBe(true);
  expect(await program.stop()).toBe(0);
  expect(existsSync(join(userData, 'oskavel.db-wal'))).toBe(false);
  // A later start on the same data gets the same port again.
  expect(await (await launchBackEnd({ userData })).nextAddress()).toContain(`:${port}/`);
});

test('a database that cannot be opened is shown in the window', async () => {
  const userData = tempFolder();
  // These 1,900 bytes do not begin with the SQLite header, so opening the file fails.
  writeFileSync(join(userData, 'oskavel.db'), 'this is no database'.repeat(100));
  const { page, ask } = await launchProgram({ userData });
  await page.locator(FRAME).getByText('The database cannot be opened: ').waitFor();
  await page.getByLabel('Task sidebar').getByText('Could not load tasks').waitFor();
  expect(await ask(conversation.list)).toMatchObject({ success: false });
});

// The second case takes Node itself as the browser: a program that exists and can be started, but
// ends without showing a window.
test.each([
  ['no browser is found', { OSKAVEL_BROWSER: '/nowhere/browser' }],
  ['the browser ends at once', { OSKAVEL_BROWSER: process.execPath }],
])('the address is printed when %s', async (_, env) => {
  const backEnd = await launchBackEnd({
    env: { ...env, DISPLAY: ':0', OSKAVEL_NO_SANDBOX: '1', OSKAVEL_NO_WINDOW: '' },
  });
  await backEnd.nextAddress();
  expect(backEnd.output()).toContain('No window can be opened');
});

test('no folder that holds the home folder, the program or its data becomes the default workspace', async () => {
  const [{ base, home }, project, holdsData] = [separateFolders(), tempFolder(), tempFolder()];
  // HOME is a link, while the working directories are real paths. A plain comparison of the two
  // strings would miss that they are the same folder.
  const linkedHome = join(tempFolder(), 'home');
  symlinkSync(home, linkedHome);
  const workingDirectories = ['/', REPOSITORY, home, base, holdsData, project].map(async (cwd) => {
    const userData = cwd === holdsData ? join(holdsData, 'data') : tempFolder();
    return probe(await launchBackEnd({ entry: PROBED, cwd, userData, env: { HOME: linkedHome } }), () => process.cwd());
  });
  // The first five folders hold the home folder, the program or the data, so each start falls back
  // to the folder in the home. Only the plain project is kept. The expected path is the real one,
  // because process.cwd() resolves links.
  expect(await Promise.all(workingDirectories)).toEqual([...Array(5).fill(join(home, 'oskavel-workspace')), project]);
});
