/*
 * Checks the program's windows on a real Linux display: where they are placed, what their pages
 * may open, and how they close and return. The tests share one display, so each program is killed
 * after its test. A program is reached from three sides: its page through the attached browser,
 * its back end through probe, and the desktop through xdotool. Most effects arrive later than the
 * action that causes them, so the checks poll, often through stateOf.
 */
import { once } from 'node:events';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { clipboard, windowControls } from '#bridge';
import type { BackEnd, BackEndOptions } from '#tests/back-end';
import { PROBED, probe } from '#tests/probe';
import { FRAME } from '#tests/program';
import { killAfterTest, launchBackEnd } from '#tests/running';
import { tempFolder } from '#tests/temp';
import { type Display, processesUsing, startDisplay, startWindowed } from '#tests/windowed';

describe.runIf(process.platform === 'linux')('real windows', { timeout: 120_000 }, () => {
  let display: Display;
  beforeAll(async () => {
    display = await startDisplay();
  });
  afterAll(() => display.stop());

  /** Returns once the splash is gone and the main window has the focus. */
  async function open(options?: BackEndOptions) {
    // The probed entry is what lets probe run functions in the back end. Options come last and may
    // replace it.
    const program = killAfterTest(await startWindowed(display, { entry: PROBED, ...options }));
    await expect.poll(() => stateOf(program), { timeout: 60_000 }).toMatchObject({ windows: 1, focused: true });
    // The active window is asked for after the wait, so the id belongs to the main window and not
    // to the splash.
    return { ...program, ...(await program.attach()), id: await display.xdotool('getactivewindow') };
  }

  test('the placement is restored onto a display, follows the user and is saved', async () => {
    const userData = tempFolder();
    const settings = join(userData, 'settings.json');
    writeFileSync(
      settings,
      JSON.stringify({ fontSize: 17, windowBounds: { x: 5000, y: 100, width: 1400, height: 900 } }),
    );
    const { page, call, received, id, ...program } = await open({ userData });
    const placement = () => page.evaluate(() => [screenX, screenY, outerWidth, outerHeight]);
    // The display is 1920 wide, so x = 5000 lies outside it. The window is moved in until its
    // right edge fits, 1920 - 1400 = 520, while y and the size are kept.
    await expect.poll(placement).toEqual([520, 100, 1400, 900]);
    await page.locator(FRAME).waitFor();

    expect(await call(windowControls.maximizeToggle)).toBe(true);
    await expect.poll(async () => (await placement())[2]).toBe(1920);
    expect(await call(windowControls.maximizeToggle)).toBe(false);
    await expect.poll(placement).toEqual([520, 100, 1400, 900]);
    expect(await received(windowControls.onMaximizedChanged)).toEqual([true, false]);

    // Asks for less than the window allows. It stops at 800 by 600, and saving that must not drop
    // the font size from the same file.
    await display.xdotool('windowsize', id, '500', '300');
    await expect
      .poll(() => JSON.parse(readFileSync(settings, 'utf8')))
      .toMatchObject({ fontSize: 17, windowBounds: { width: 800, height: 600 } });

    expect(await display.windowsShown()).toEqual([id]);
    await call(windowControls.minimize);
    await expect.poll(display.windowsShown).toEqual([]);
    // The text is written while the window is minimized, but read back only after it has the focus
    // again, because a browser refuses clipboard reads to an unfocused page.
    await call(clipboard.writeText, 'copied while minimized');
    // A second start with the same user data does not stay: it brings the running window back and
    // ends with 0.
    const second = await launchBackEnd({ userData });
    expect(await second.exited).toBe(0);
    await expect.poll(() => stateOf(program)).toMatchObject({ minimized: false, focused: true });
    expect(await display.xdotool('getactivewindow')).toBe(id);
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('copied while minimized');

    await display.xdotool('key', 'alt+F4');
    expect(await program.exited).toBe(0);
    expect(program.output()).not.toMatch(/\[main\].*(cannot|error|unhandled|uncaught)/i);
    // The mask removes the file type bits. What remains gives access to the owner alone.
    expect(statSync(join(userData, 'interface-profile')).mode & 0o777).toBe(0o700);
  });

  test('pages neither leave nor open windows, a close can be refused, and a kill takes the browser along', async () => {
    const program = await open();
    const { page, context } = program;
    const onlyPages = (count: number) => expect.poll(() => context.pages().length).toBe(count);

    await page.evaluate(() => {
      // A property of window is lost when another document loads, so finding it later proves that
      // the page was not replaced.
      Object.assign(window, { witness: 'same page' });
      window.open('https://example.invalid/opened');
      location.href = 'https://example.invalid/followed';
    });
    // The browser holds the line where the bridge script is got round.
    await page.goto('https://example.invalid/forced').catch(() => {});
    // The three addresses may arrive in any order, so they are sorted before the comparison.
    await expect.poll(async () => (await program.opened()).sort().join(' ')).toMatch(/followed .*forced .*opened$/);
    await display.xdotool('key', 'ctrl+n', 'ctrl+t', 'ctrl+w', 'alt+Left');
    expect(await page.evaluate('[witness, history.length]')).toEqual(['same page', 1]);

    // The browser writes the cookie into its profile, where others can read it.
    const { host, origin, port } = new URL(page.url());
    const cookie = (await context.cookies()).map(({ name, value }) => `${name}=${value}`).join('; ');
    // Host, origin and cookie are the right ones, and just the key in the address is wrong. The
    // refusal shows that the cookie alone does not open the socket.
    const intruder = new WebSocket(`ws://127.0.0.1:${port}/socket?guessed`, { headers: { host, origin, cookie } });
    await expect(once(intruder, 'open')).rejects.toThrow('403');

    const file = join(tempFolder(), 'artifact.html');
    writeFileSync(file, '<p>drawn</p>');
    // Starts listening before the window is created, since the event could otherwise pass unheard.
    const opened = context.waitForEvent('page');
    await probe(
      program,
      ({ windows }, file) => {
        const window = windows.create({ bridge: false, width: 800, height: 600, title: 'Artifact — html' });
        window.loadFile(file);
        return new Promise<void>((resolve) => window.on('ready-to-show', resolve));
      },
      file,
    );
    const artifact = await opened;
    await artifact.frameLocator('iframe').getByText('drawn').waitFor();
    expect(await artifact.evaluate('document.title')).toBe('Artifact — html');
    // Tries a popup, a move to the program's own page, the bridge and a request to the server. The
    // checks below find the window count and the drawn content unchanged.
    const reach = await artifact.evaluate(async (home) => {
      window.open('https://example.invalid/popup');
      location.href = home;
      return [typeof window.api, await fetch('/').catch(() => 'blocked')];
    }, page.url());
    expect(reach).toEqual(['undefined', 'blocked']);
    await onlyPages(2);
    expect(await artifact.frameLocator('iframe').locator('p').innerText()).toBe('drawn');
    await probe(program, ({ windows }) => windows.all()[1]!.close());
    await onlyPages(1);

    // Notes each start of the main page, and turns a close into hiding, as a listener that refuses
    // it would.
    await probe(program, ({ main, notes }) => {
      main().on('page-started', () => notes.push('started'));
      main().on('close', (event) => {
        event.preventDefault();
        main().hide();
      });
    });
    const notes = () => probe(program, ({ notes }) => notes);
    await probe(program, ({ main }) => main().reload());
    // One reload through the window gives one note, and F5 on the keyboard must add exactly one
    // more.
    await expect.poll(notes).toEqual(['started']);
    await display.xdotool('windowactivate', '--sync', program.id, 'key', 'F5');
    await expect.poll(notes).toEqual(['started', 'started']);
    // The reloaded page has to set its handler again before the close is tried.
    await page.waitForFunction('onbeforeunload !== null');
    await display.xdotool('key', 'alt+F4');
    await expect.poll(() => stateOf(program)).toMatchObject({ windows: 1, visible: false });
    await launchBackEnd({ userData: program.userData });
    await expect.poll(() => stateOf(program)).toMatchObject({ visible: true, focused: true });
    // Still the three from the beginning: the artifact's popup and its move were not passed on to
    // be opened.
    expect(await program.opened()).toHaveLength(3);

    // Shows first that the search does find processes, as an empty list after the kill would
    // otherwise prove nothing. The second check does not poll, so they must be gone once kill
    // returns.
    expect(processesUsing(program.userData)).not.toEqual([]);
    await program.kill();
    expect(processesUsing(program.userData)).toEqual([]);
  });

  test('a main window that is created later is heard to start, too', async () => {
    const program = await open();
    await probe(program, ({ windows, main, notes }) => {
      // Registered on the collection rather than on the present main window, so it has to cover a
      // main window that does not exist yet.
      windows.onPageStarted(() => notes.push('started'));
      const other = windows.create({ bridge: false, width: 800, height: 600 });
      // The main window closes only when the other one is ready, so the program is not left
      // without a window.
      other.on('ready-to-show', () => main().close());
      other.loadHtml('<p>keeps the program alive</p>');
    });
    await expect.poll(() => probe(program, ({ windows }) => windows.main())).toBeNull();
    await launchBackEnd({ userData: program.userData });
    // Exactly one note: the page of the other window does not count as a start.
    await expect.poll(() => probe(program, ({ notes }) => notes)).toEqual(['started']);
    await expect.poll(() => stateOf(program)).toMatchObject({ windows: 2, visible: true });
  });
});

function stateOf(program: BackEnd) {
  // The function runs in the back end and reads the four values together, so they describe the
  // same moment.
  return probe(program, ({ windows, main }) => ({
    windows: windows.all().length,
    visible: main().isVisible(),
    minimized: main().isMinimized(),
    focused: main().isFocused(),
  }));
}
