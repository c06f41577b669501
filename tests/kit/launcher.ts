import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { keepDefaultMcpServersOut, NO_KEYRING } from './back-end';
import { REPOSITORY } from './fakes/desktop';

/** The `oskavel` command, as on a server: with no display and no keyring. */
export function startLauncher(userData: string, args: string[]) {
  keepDefaultMcpServersOut(userData);
  const env = { ...process.env, ...NO_KEYRING, DISPLAY: undefined, WAYLAND_DISPLAY: undefined };
  return spawn(process.execPath, [join(REPOSITORY, 'bin/oskavel.js'), ...args], {
    env: { ...env, OSKAVEL_USER_DATA: userData },
  });
}

export async function runLauncher(userData: string, args: string[]) {
  const child = startLauncher(userData, args);
  const [stdout, stderr, [status]] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')]);
  return { status, stdout, stderr };
}
