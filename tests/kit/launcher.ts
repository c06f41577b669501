/*
 * Runs `bin/oskavel.js` under the Node of the tests, on a given data folder, and either hands back
 * the live process or waits for its end.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { keepDefaultMcpServersOut, NO_KEYRING } from './back-end';
import { REPOSITORY } from './fakes/desktop';

/** The `oskavel` command, as on a server: with no display, and no keyring unless `session` names one. */
export function startLauncher(userData: string, args: string[], session?: NodeJS.ProcessEnv) {
  keepDefaultMcpServersOut(userData);
  // Later entries win, so `session` can override `NO_KEYRING`. Variables set to undefined are left
  // out by `spawn`.
  const env = { ...process.env, ...NO_KEYRING, ...session, DISPLAY: undefined, WAYLAND_DISPLAY: undefined };
  return spawn(process.execPath, [join(REPOSITORY, 'bin/oskavel.js'), ...args], {
    env: { ...env, OSKAVEL_USER_DATA: userData },
  });
}

export async function runLauncher(userData: string, args: string[], session?: NodeJS.ProcessEnv) {
  const child = startLauncher(userData, args, session);
  // Both pipes are drained meanwhile, since a full one would block the child.
  const [stdout, stderr, [status]] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')]);
  return { status, stdout, stderr };
}
