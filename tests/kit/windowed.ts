// The program with real windows, on a virtual display. Linux only; needs Xvfb, openbox, xdotool and ps.

import { execFile, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { chromium } from 'playwright-core';
import { findBrowser } from '../../platform/find-browser.js';
import { type BackEndOptions, startBackEnd } from './back-end';
import { drive, recordEventsOf } from './program';
import { tempFolder } from './temp';

export type Display = Awaited<ReturnType<typeof startDisplay>>;

/** A display of 1920 by 1040 with a window manager. */
export async function startDisplay() {
  const server = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '1920x1040x24', '-terminate']);
  const [number] = await once(server.stdout, 'data');
  const env = { ...process.env, DISPLAY: `:${String(number).trim()}`, WAYLAND_DISPLAY: undefined };
  const manager = spawn('openbox', ['--startup', 'echo ready'], { env: { ...env, XDG_CACHE_HOME: tempFolder() } });
  await once(manager.stdout, 'data');
  /** Acts as the user would, and answers what xdotool prints. */
  const xdotool = async (...args: string[]) => (await promisify(execFile)('xdotool', args, { env })).stdout.trim();
  return {
    env,
    xdotool,
    /** The ids of the program's windows that are on the screen. */
    windowsShown: async () =>
      (await xdotool('search', '--onlyvisible', '--class', 'Oskavel').catch(() => '')).split('\n').filter(Boolean),
    /** Waits for the end, since the next display may get the same number. */
    async stop() {
      if (server.kill()) await once(server, 'exit');
    },
  };
}

/**
 * Starts the program on the display, and attaches Playwright to its browser through a port that only tests open.
 * What the program hands to the system's opener is in `opened()`.
 */
export async function startWindowed(display: Display, { userData = tempFolder(), ...options }: BackEndOptions = {}) {
  const tools = tempFolder();
  const script = (name: string, line: string) => writeFile(join(tools, name), `#!/bin/sh\n${line}\n`, { mode: 0o755 });
  // Containers seldom allow the browser's sandbox, whoever the user is.
  await script('browser', `exec "${findBrowser()}" --no-sandbox --test-type --remote-debugging-port=0 "$@"`);
  await script('xdg-open', `echo "$1" >> "${tools}/opened"`);
  const portFile = join(userData, 'interface-profile', 'DevToolsActivePort');
  await rm(portFile, { force: true });

  const backEnd = await startBackEnd({
    ...options,
    userData,
    env: {
      DISPLAY: display.env.DISPLAY,
      WAYLAND_DISPLAY: undefined,
      XDG_CONFIG_HOME: tools,
      PATH: `${tools}:${process.env.PATH}`,
      OSKAVEL_NO_WINDOW: undefined,
      OSKAVEL_NO_SANDBOX: '1',
      OSKAVEL_BROWSER: join(tools, 'browser'),
      ...options.env,
    },
  });

  /** Waits for the page whose address matches. */
  async function attach(address = /^http:\/\/oskavel\.localhost/) {
    const port = await until(async () => (await linesOf(portFile))[0]);
    // Playwright would hold up a window that is still opening.
    await until(async () => {
      const targets: { url: string }[] = await (await fetch(`http://127.0.0.1:${port}/json`)).json();
      return targets.some(({ url }) => address.test(url));
    });
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true });
    const context = browser.contexts()[0]!;
    // Without a listener, Playwright answers the dialogs that are the program's to answer.
    context.on('dialog', () => {});
    const page = await until(async () => context.pages().find((candidate) => address.test(candidate.url())));
    await recordEventsOf(page);
    return { ...drive(page), context };
  }

  /** Waits for the browser too, which writes to its profile as it ends. */
  async function kill() {
    const status = await backEnd.kill();
    await until(async () => processesUsing(userData).length === 0, 'The browser did not end');
    return status;
  }

  return { ...backEnd, attach, kill, opened: () => linesOf(join(tools, 'opened')) };
}

/** The command lines that name the folder: every process of the browser names its profile. */
export function processesUsing(folder: string): string[] {
  const commands = execFileSync('ps', ['-e', '-ww', '-o', 'args'], { encoding: 'utf8' }).split('\n');
  return commands.filter((command) => command.includes(folder));
}

async function linesOf(path: string): Promise<string[]> {
  return (await readFile(path, 'utf8').catch(() => '')).split('\n').filter(Boolean);
}

async function until<Value>(
  look: () => Promise<Value | undefined>,
  failure = 'The window did not appear',
): Promise<Value> {
  for (const deadline = Date.now() + 60_000; Date.now() < deadline; await sleep(50)) {
    const value = await look();
    if (value) return value;
  }
  throw new Error(failure);
}
