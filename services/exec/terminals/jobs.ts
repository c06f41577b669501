// An interactive shell puts each job into a process group of its own, so a signal to the shell's group misses them.

import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';
import type { PosixPty } from './master-side';

const PS_TIMEOUT_MS = 2000;

/** The shell's group and those of its jobs. A daemon that left the terminal on purpose, like tmux, is not among them. */
export function processGroupsOf({ pid, ptsName }: PosixPty): number[] {
  const groups = process.platform === 'linux' ? groupsInSession(pid) : groupsOnTerminal(ptsName);
  // A signal to "group" 0 or 1 would reach the back end itself, or every process of the user.
  return [...new Set(groups)].filter((group) => group > 1);
}

function groupsInSession(leader: number): number[] {
  return readdirSync('/proc').flatMap((name) => {
    const [, , group, session] = /^\d/.test(name) ? statusFields(name) : [];
    return Number(session) === leader ? [Number(group)] : [];
  });
}

/** State, parent, group, session and so on; nothing when the process has gone meanwhile. */
function statusFields(pid: string): string[] {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // They follow the program's name, which may hold blanks and brackets.
    return status.slice(status.lastIndexOf(')') + 2).split(' ', 4);
  } catch {
    return [];
  }
}

function groupsOnTerminal(device: string): number[] {
  const args = ['-o', 'pgid=', '-t', basename(device)];
  const { stdout } = spawnSync('/bin/ps', args, { encoding: 'utf8', timeout: PS_TIMEOUT_MS });
  return (stdout ?? '').split('\n').map(Number);
}
