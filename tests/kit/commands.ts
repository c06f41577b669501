import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { tempFolder } from './temp';

/** Whether this machine has bubblewrap and lets it work. */
export const BUBBLEWRAP_WORKS = spawnSync('bwrap', ['--ro-bind', '/', '/', '--proc', '/proc', 'true']).status === 0;

/** For `describe.each`: a host without bubblewrap, and one with it where this machine can be one. */
export const HOSTS = [
  { host: 'without bubblewrap', tier: 'none', path: pathWithoutBubblewrap },
  ...(BUBBLEWRAP_WORKS ? [{ host: 'with bubblewrap', tier: 'linux-bwrap', path: () => '/usr/bin:/bin' }] : []),
];

let linkedPrograms: string | undefined;

/** A PATH with every program of the system but the sandbox tool. */
export function pathWithoutBubblewrap(): string {
  if (linkedPrograms) return linkedPrograms;
  linkedPrograms = tempFolder();
  const programs = ['/bin', '/usr/bin'].flatMap((folder) => readdirSync(folder).map((name) => [name, folder] as const));
  for (const [name, folder] of new Map(programs)) {
    if (name !== 'bwrap') symlinkSync(join(folder, name), join(linkedPrograms, name));
  }
  return linkedPrograms;
}

/** A home, a temp folder and a workspace side by side: a sandbox sees whatever lies in the real temp folder. */
export function separateFolders() {
  const base = tempFolder();
  const folders = { base, home: join(base, 'home'), temp: join(base, 'temp'), workspace: join(base, 'workspace') };
  for (const folder of Object.values(folders)) mkdirSync(folder, { recursive: true });
  return { ...folders, env: { HOME: folders.home, TMPDIR: folders.temp, XDG_CONFIG_HOME: '', SHELL: '/bin/bash' } };
}

/** Writes a file and its folders. One that begins with "#!" can be run. */
export function put(path: string, text: string): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { mode: text.startsWith('#!') ? 0o755 : 0o644 });
  return path;
}

/** Makes `repository` with one commit, and a linked worktree of it. */
export function makeWorktree(repository: string, worktree: string): void {
  const identity = ['-c', 'user.name=Test', '-c', 'user.email=test@example.com', '-c', 'commit.gpgSign=false'];
  const git = (...args: string[]) => execFileSync('git', [...identity, '-C', repository, ...args], { stdio: 'pipe' });
  mkdirSync(repository, { recursive: true });
  git('init');
  git('commit', '--allow-empty', '-m', 'first');
  git('worktree', 'add', '-b', 'task', worktree);
}

/**
 * The processes that have appended their ids to this file in their working directory, one a line. In root's sandbox
 * they know themselves by other ids, so each is looked up. One that has ended is NaN.
 */
export function recordedPids(file: string): number[] {
  if (!existsSync(file)) return [];
  const recorded = readFileSync(file, 'utf8').split('\n').filter(Boolean);
  const running = readdirSync('/proc').map((pid) => ({ pid, ownId: ownIdIfIn(dirname(file), pid) }));
  return recorded.map((id) => {
    // Two sandboxes hand out the same ids.
    const index = running.findIndex(({ ownId }) => ownId === id);
    return index < 0 ? Number.NaN : Number(running.splice(index, 1)[0]?.pid);
  });
}

function ownIdIfIn(folder: string, pid: string): string | undefined {
  try {
    if (readlinkSync(`/proc/${pid}/cwd`) !== folder) return undefined;
    // In a sandbox that is ready for the next command, the waiting shell has the same id.
    if (readFileSync(`/proc/${pid}/cmdline`, 'utf8').startsWith('/bin/bash\0-p')) return undefined;
    return /^NSpid:.*\s(\d+)$/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1];
  } catch {
    return undefined;
  }
}

/** A dead process that nobody has collected, as happens in containers, does not count. */
export function isAlive(pid: number): boolean {
  try {
    return !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}
