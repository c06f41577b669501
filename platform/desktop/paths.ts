/*
 * Works out the folders the program uses: user data by platform convention or override, a fresh
 * uploads name for each call, and the install folder, found by climbing up from this module.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, realpathSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/** Creates the user-data folder when it is missing. */
export function resolvePaths(appName: string) {
  const userData = process.env.OSKAVEL_USER_DATA || join(applicationDataFolder(), appName);
  mkdirSync(userData, { recursive: true, mode: 0o700 });
  const app = installFolder(import.meta.dirname);
  // Links can be resolved only after the folder was made above, as `realpathSync` throws for a
  // missing one.
  return {
    userData: realpathSync(userData),
    temp: tmpdir(),
    uploads: join(tmpdir(), `oskavel-uploads-${randomUUID()}`),
    resources: join(app, 'resources'),
    app,
    exe: process.execPath,
  };
}

function applicationDataFolder(): string {
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

function installFolder(folder: string): string {
  // The root is its own parent, which ends the climb when no package.json turns up.
  const found = existsSync(join(folder, 'package.json')) || dirname(folder) === folder;
  return found ? folder : installFolder(dirname(folder));
}
