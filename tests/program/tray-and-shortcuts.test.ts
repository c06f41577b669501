/*
 * Drives the program on a real Linux display with synthetic key presses, and checks when its
 * window hides, comes back or ends the program. A test starts its display first, then the tray
 * host if it wants one, because the program needs that host's environment when it starts. After
 * that, open launches the program and hands back its process handles together with isShown and
 * isHidden. Both of these poll, since a key press returns before the window has reacted.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { shortcuts, tray } from '#bridge';
import { killAfterTest } from '#tests/running';
import { tempFolder } from '#tests/temp';
import { startTrayHost } from '#tests/tray-host';
import { type Display, startDisplay, startWindowed } from '#tests/windowed';

describe.runIf(process.platform === 'linux')('on a real desktop', () => {
  // The stop is tied to the running test, so the display goes away even when an assertion fails.
  async function newDisplay(): Promise<Display> {
    const display = await startDisplay();
    onTestFinished(display.stop);
    return display;
  }

  /** With close-to-tray on. Returns once the splash is gone and the main window has the focus. */
  async function open(display: Display, env?: NodeJS.ProcessEnv) {
    const [userData, cwd] = [tempFolder(), tempFolder()];
    // Written before the start, so that the program finds the setting when it first reads its user
    // data.
    writeFileSync(join(userData, 'settings.json'), '{"minimizeToTray": true}');
    // A command in the workspace could leave this behind; it must not be taken for the tray's program.
    mkdirSync(join(cwd, 'traybin'));
    writeFileSync(join(cwd, 'traybin', 'tray_linux_release'), '#!/bin/sh\n', { mode: 0o755 });
    const program = killAfterTest(await startWindowed(display, { userData, cwd, env }));
    const attached = await program.attach();
    const { page } = attached;
    await expect.poll(() => attached.context.pages().length, { timeout: 60_000 }).toBe(1);
    // One shown window is not enough: alt+F4 goes to whatever has the focus, so the page must
    // report that too.
    const isShown = async () => {
      await expect.poll(display.windowsShown).toHaveLength(1);
      await expect.poll(() => page.evaluate(() => document.hasFocus())).toBe(true);
    };
    const isHidden = () => expect.poll(display.windowsShown).toEqual([]);
    await isShown();
    return { ...program, ...attached, isShown, isHidden };
  }

  test('the shortcuts hide and show the window and ask for a copy; without a tray, closing ends the program', async () => {
    const display = await newDisplay();
    const { isShown, isHidden, received, exited, output } = await open(display);
    const copies = () => received(shortcuts.onCopyLastAssistant);

    await display.xdotool('key', 'ctrl+shift+l');
    await isHidden();
    // Holding the keys for a second lets the display repeat them. The held press must still count
    // once, which with the press on the next line makes the two copies expected below.
    await display.xdotool('keydown', 'ctrl+shift+c', 'sleep', '1', 'keyup', 'ctrl+shift+c');
    // Both locks are now on and count as modifiers, so the shortcut has to work regardless of
    // them. They stay on until the next ctrl+shift+l has been pressed.
    await display.xdotool('key', 'Num_Lock', 'Caps_Lock', 'ctrl+shift+c');
    await expect.poll(copies).toHaveLength(2);
    await isHidden();
    await display.xdotool('key', 'ctrl+shift+l', 'Num_Lock', 'Caps_Lock');
    await isShown();
    expect(await copies()).toHaveLength(2);

    // The first program still holds both shortcuts, so the second one must report a failure for L
    // and for C and carry on.
    const rival = killAfterTest(await startWindowed(display));
    for (const key of 'LC')
      await rival.printed(new RegExp(`failed to register CommandOrControl\\+Shift\\+${key}`, 'g'));
    await rival.stop();
    await isShown();

    expect(output()).toContain('[tray] failed to create tray: this desktop has no tray');
    await display.xdotool('key', 'alt+F4');
    expect(await exited).toBe(0);
  });

  test('with a tray, closing hides the window, and the menu brings it back and quits', async () => {
    const display = await newDisplay();
    const host = await startTrayHost(display);
    const { isShown, isHidden, received, exited } = await open(display, host.env);
    await expect.poll(host.labels).toEqual(['Hide Oskavel', 'New Conversation (Ctrl+N)', 'Quit Oskavel']);

    await display.xdotool('key', 'alt+F4');
    await isHidden();
    await host.choose('Show Oskavel');
    await isShown();
    await host.choose('Hide Oskavel');
    await isHidden();
    await host.choose('New Conversation (Ctrl+N)');
    await isShown();
    await expect.poll(() => received(tray.onNewConversation)).toHaveLength(1);

    await host.choose('Quit Oskavel');
    expect(await exited).toBe(0);
    await expect.poll(host.labels).toEqual([]);
  });

  test.each([
    ['Ctrl+C', 'SIGINT', 0],
    ['a kill', 'SIGKILL', null],
    ['a logout that reaches the browser first', 'SIGTERM', 0],
  ] as const)('with a tray, %s ends the program and its icon', async (_, signal, status) => {
    const display = await newDisplay();
    const host = await startTrayHost(display);
    const { pid, exited } = await open(display, host.env);
    await expect.poll(host.labels).toContain('Quit Oskavel');
    const browser = () => Number(execFileSync('pgrep', ['-P', String(pid), '-f', 'remote-debugging-pipe']));
    // SIGTERM goes to the browser, a child of the program, so the program has to notice the loss
    // and still exit with 0. SIGKILL cannot be handled, hence the null status.
    process.kill(signal === 'SIGTERM' ? browser() : pid, signal);
    expect(await exited).toBe(status);
    await expect.poll(host.labels).toEqual([]);
  });
});
