// Somebody at a real window, with mouse and keyboard alone. Linux only, like `#tests/windowed`.

import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import { startKeyring } from './keyring';
import { runLauncher } from './launcher';
import { killAfterTest } from './running';
import { tempFolder, writeFiles } from './temp';
import { startDisplay, startWindowed } from './windowed';

/** An approval takes no input from hands that are still busy. */
const READING_MS = 600;
/** Only ends a wait for something that will never come. */
const PATIENCE_MS = 90_000;

export type User = ReturnType<typeof userAt>;

/** A desktop with a keyring, and a data folder with these settings. `start` does what `npm start` does there. */
export async function install(settings?: object) {
  const display = await startDisplay();
  onTestFinished(display.stop);
  const env = { ...(await startKeyring()).env, HOME: tempFolder() };
  const userData = tempFolder();
  if (settings) writeFiles(userData, { 'settings.json': JSON.stringify(settings) });

  async function start() {
    const program = killAfterTest(await startWindowed(display, { entry: 'scripts/start.js', userData, env }));
    const { page, call } = await program.attach();
    page.setDefaultTimeout(PATIENCE_MS);
    const user = userAt(page);
    async function quits(): Promise<void> {
      // The window may be gone before the click is answered.
      await user.choose('File', 'Exit Oskavel').catch(() => {});
      expect(await program.exited).toBe(0);
    }
    return { ...user, stumbles: await watchForStumbles(page), quits, kills: program.kill, call };
  }
  return { start, userData, runCommand: (...args: string[]) => runLauncher(userData, args, env) };
}

function userAt(page: Page) {
  const field = page.getByRole('textbox', { name: 'Message Oskavel' });
  const sees = (text: string | RegExp) => page.getByText(text).filter({ visible: true }).first().waitFor();
  const click = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click();
  const types = (text: string) => page.keyboard.type(text);
  const presses = (key: string) => page.keyboard.press(key);
  return {
    page,
    field,
    sees,
    click,
    types,
    presses,

    /** Waits until the composer is empty, has the focus and takes text. */
    canWrite: () => field.and(page.locator(':placeholder-shown:focus:read-write')).waitFor(),

    /** Writes over what the field holds. */
    async fills(name: string, text: string): Promise<void> {
      await page.getByRole('textbox', { name, exact: true }).click();
      await presses('Control+a');
      await types(text);
    },

    async reads(text: string): Promise<void> {
      await sees(text);
      await sleep(READING_MS);
    },

    async choose(menu: string, item: string): Promise<void> {
      await page.getByText(menu, { exact: true }).click();
      await page.getByRole('menuitem', { name: item }).click();
    },

    /** The desktop's dialogs are closed to scripts, but not to a screen reader. */
    async hears(name: RegExp): Promise<void> {
      const session = await page.context().newCDPSession(page);
      const names = async () => (await session.send('Accessibility.getFullAXTree')).nodes.map((n) => n.name?.value);
      await expect.poll(names, { timeout: PATIENCE_MS }).toContainEqual(expect.stringMatching(name));
      await session.detach();
    },
  };
}

/** Answers a list that gathers the page's uncaught errors, its console errors and its error toasts. */
async function watchForStumbles(page: Page): Promise<string[]> {
  const stumbles: string[] = [];
  page.on('pageerror', (error) => stumbles.push(String(error)));
  page.on('console', (message) => message.type() === 'error' && stumbles.push(message.text()));
  await page.addInitScript(logErrorToasts);
  await page.evaluate(logErrorToasts);
  return stumbles;
}

/** Runs in the page. */
function logErrorToasts(): void {
  const logged = new WeakSet<Element>();
  new MutationObserver(() => {
    for (const toast of document.querySelectorAll('[data-above-overlays] > [data-tone="error"]')) {
      if (!logged.has(toast)) console.error(`Toast: ${toast.querySelector('p')?.textContent}`);
      logged.add(toast);
    }
  }).observe(document, { childList: true, subtree: true });
}
