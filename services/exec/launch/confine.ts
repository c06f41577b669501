// Puts a shell into the host's sandbox so that ordinary work succeeds there, and so that nothing a command
// controls (its variables, the files of its workspace) has a say in how the sandbox is made.

import { tmpdir } from 'node:os';
import { resolve } from 'node:path';
import { findAllOnPath } from '../sandbox/find-on-path';
import { buildBwrapArgs } from '../sandbox/linux';
import { applyProfile } from '../sandbox/profile';
import type { SandboxProfile, SandboxRequest } from '../sandbox/request';
import { launch, type ProcessSpec } from './launch';
import { followLinks, liesIn } from './links';
import { linuxMounts } from './mounts';
import { ignoringFailure } from './process-group';
import { repositoryOfWorktree } from './worktree';

export type ConfinedSpec = ProcessSpec & SandboxProfile;

const PROBE_TIMEOUT_MS = 5000;
const BUSY_ERROR = /EAGAIN|ENOMEM|EMFILE|ENFILE/;
/** These make the system load code into a program before its first line runs. */
const LOADER_VARIABLE = /^(LD|DYLD)_/;
const DARWIN_RULES = ['(allow sysctl-read)', '(allow signal (target same-sandbox))'];
const LINUX_LIMITS = { readOnlyRoot: true, dropRootPowers: process.getuid?.() === 0 };

const workingBwraps = new Map<string, Promise<boolean>>();

export async function confine(
  shell: ProcessSpec,
  workspaceRoot: string,
  platform: string = process.platform,
): Promise<ConfinedSpec> {
  const request = { spawnCmd: shell.cmd, spawnArgs: shell.args, cwd: shell.cwd, opts: { workspaceRoot }, platform };
  const unwrapped = { ...shell, ...applyProfile(request, () => null) };
  if (platform !== 'linux' && platform !== 'darwin') return unwrapped;

  const temp = followLinks(tmpdir());
  const root = followLinks(workspaceRoot, [temp]);
  const repository = repositoryOfWorktree(root, [root, temp]);
  const gitData = repository ? [repository] : [];
  const writable = [root, temp, ...gitData, resolve(workspaceRoot), resolve(tmpdir())];

  const wrapper = await findWrapper(platform, writable);
  if (!wrapper) return unwrapped;

  const opts: SandboxRequest['opts'] =
    platform === 'linux'
      ? { workspaceRoot, fsWritePaths: gitData, mounts: linuxMounts(writable), ...LINUX_LIMITS }
      : { workspaceRoot, fsWritePaths: [root, temp, '/dev/null', ...gitData], extraRules: DARWIN_RULES };
  const { env, ...inside } = withLoaderVariablesInside(shell);
  return { ...applyProfile({ ...request, ...inside, opts }, () => wrapper), cmd: wrapper, cwd: shell.cwd, env };
}

/** The sandbox tool on the back end's own PATH, which may well name a folder of the workspace. */
async function findWrapper(platform: 'linux' | 'darwin', writable: string[]): Promise<string | null> {
  const found = findAllOnPath(platform === 'linux' ? 'bwrap' : 'sandbox-exec').find(
    (path) => !liesIn(writable, followLinks(path, writable)),
  );
  return found && (platform === 'darwin' || (await bwrapWorks(found))) ? found : null;
}

/** Many hosts install bubblewrap and then refuse it its namespaces. */
function bwrapWorks(bwrap: string): Promise<boolean> {
  const works = workingBwraps.get(bwrap) ?? tryBwrap(bwrap);
  workingBwraps.set(bwrap, works);
  works.catch(() => workingBwraps.delete(bwrap));
  return works;
}

async function tryBwrap(bwrap: string): Promise<boolean> {
  // Nothing of a call goes into the probe, or a call made to fail would switch the sandbox off for good.
  const opts = { workspaceRoot: tmpdir(), ...LINUX_LIMITS };
  const { args } = buildBwrapArgs({ spawnCmd: '/bin/true', spawnArgs: [], cwd: '/', opts });
  let output = '';
  const child = await launch({ cmd: bwrap, args, cwd: '/', env: process.env }, (_, text) => (output += text));
  const timer = setTimeout(() => ignoringFailure(() => child.end('SIGKILL')), PROBE_TIMEOUT_MS);
  const { exitCode, signal, error = '' } = await child.finished;
  clearTimeout(timer);
  // A machine too busy to answer has refused nothing.
  const works = exitCode === 0 || signal === 'SIGKILL' || BUSY_ERROR.test(error);
  if (!works) console.warn('[sandbox] bubblewrap does not work here; commands run without it:', error || output.trim());
  return works;
}

/** The wrapper itself runs outside the sandbox, so it must not be given these. */
function withLoaderVariablesInside({ cmd, args, env }: ProcessSpec) {
  const variables = Object.entries(env);
  const inside = variables.filter(([name]) => LOADER_VARIABLE.test(name)).map(([name, value]) => `${name}=${value}`);
  if (inside.length === 0) return { env };
  return {
    spawnCmd: '/usr/bin/env',
    spawnArgs: ['--', ...inside, cmd, ...args],
    env: Object.fromEntries(variables.filter(([name]) => !LOADER_VARIABLE.test(name))),
  };
}
