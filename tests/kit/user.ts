// Somebody at a real window, with mouse and keyboard alone. Linux only, like `#tests/windowed`.

import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import { startKeyring } from './keyring';
import { killAfterTest } from './running';
import { type Files, tempFolder, writeFiles } from './temp';
import { startDisplay, startWindowed } from './windowed';

/** An approval takes no input from hands that are still busy. */
const READING_MS = 600;

/** A desktop with a keyring, and a data folder with these files. `start` does what `npm start` does there. */
export async function install(files: Files = {}) {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const env = { ...(await startKeyring()).env, HOME: tempFolder() };
  const userData = tempFolder();
  writeFiles(userData, files);

  async function start() {
    const program = killAfterTest(await startWindowed(display, { entry: 'scripts/start.js', userData, env }));
    const user = userAt((await program.attach()).page);
    async function quits(): Promise<void> {
      // The window may be gone before the click is answered.
      await user.choose('File', 'Exit Oskavel').catch(() => {});
      expect(await program.exited).toBe(0);
    }
    return { ...user, quits, program };
  }
  return { start, userData, display };
}

function userAt(page: Page) {
  const sees = (text: string) => page.getByText(text).first().waitFor();
  const click = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
  return {
    page,
    field: page.getByRole('textbox', { name: 'Message Oskavel' }),
    sees,
    click,
    types: (text: string) => page.keyboard.type(text),

    async reads(text: string): Promise<void> {
      await sees(text);
      await sleep(READING_MS);
    },

    async choose(menu: string, item: string): Promise<void> {
      await page.getByText(menu, { exact: true }).click();
      await page.getByRole('menuitem', { name: item }).click();
    },

    /** The folder dialog is closed to scripts, but not to a screen reader. */
    async hears(name: RegExp): Promise<void> {
      const session = await page.context().newCDPSession(page);
      const names = async () => (await session.send('Accessibility.getFullAXTree')).nodes.map((n) => n.name?.value);
      await expect.poll(names).toContainEqual(expect.stringMatching(name));
      await session.detach();
    },
  };
}
