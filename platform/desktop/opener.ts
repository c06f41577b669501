import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { access } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Opener } from '../contract';

/** Some openers stay for as long as the application they started; one that has not failed by now has worked. */
const FAILURE_WAIT_MS = 3000;

export const opener: Opener = {
  async url(url) {
    const { protocol, href } = new URL(url);
    if (protocol !== 'http:' && protocol !== 'https:') throw new Error('URL must start with http:// or https://');
    await open(href);
  },
  async path(path) {
    await access(path);
    // An absolute path cannot be mistaken for an option or an address.
    await open(resolve(path));
  },
};

async function open(target: string): Promise<void> {
  const [command, ...args] = openerCommand();
  // No pipes: the application would inherit them and break when this program ends.
  const child = spawn(command, [...args, target], { detached: true, stdio: 'ignore' });
  const [status] = await Promise.race([once(child, 'exit'), sleep(FAILURE_WAIT_MS, [0], { ref: false })]);
  child.unref();
  if (status !== 0) throw new Error(`${command} could not open it (exit status ${status})`);
}

function openerCommand(): [string, ...string[]] {
  if (process.platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler'];
  return [process.platform === 'darwin' ? 'open' : 'xdg-open'];
}
