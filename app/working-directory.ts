import { existsSync, mkdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { App } from '#platform';
import { isWithin } from '#services/exec';

const DEFAULT_WORKSPACE = 'oskavel-workspace';

/**
 * The working directory is the workspace until the user picks one, and a sandboxed command may read and write all
 * that lies below it. So it must not hold the user's keys and start-up files, this program, or the program's data.
 */
export function leaveUnfitWorkingDirectory(app: App): void {
  const folder = process.cwd();
  const holds = (path: string) => isWithin(folder, path) || (existsSync(path) && isWithin(folder, realpathSync(path)));
  const isRoot = folder === dirname(folder);
  if (!isRoot && folder !== realpathSync(app.path('app')) && !holds(homedir()) && !holds(app.path('userData'))) return;

  const workspace = join(homedir(), DEFAULT_WORKSPACE);
  mkdirSync(workspace, { recursive: true });
  process.chdir(workspace);
}
