// An interactive shell puts each job into a process group of its own, so a signal to the shell's group misses them.

import { spawnSync } from 'node:child_process';
import { basename } from 'node:path';
import { groupsBySession } from '../launch/process-sessions';
import type { PosixPty } from './master-side';

const PS_TIMEOUT_MS = 2000;

/** The shell's group and those of its jobs. A daemon that left the terminal on purpose, like tmux, is not among them. */
export function processGroupsOf({ pid, ptsName }: PosixPty): number[] {
  const groups = process.platform === 'linux' ? groupsBySession([pid]).get(pid) : groupsOnTerminal(ptsName);
  return [...new Set(groups)];
}

function groupsOnTerminal(device: string): number[] {
  const args = ['-o', 'pgid=', '-t', basename(device)];
  const { stdout } = spawnSync('/bin/ps', args, { encoding: 'utf8', timeout: PS_TIMEOUT_MS });
  // A signal to "group" 0 or 1 would reach the back end itself, or every process of the user.
  return (stdout ?? '')
    .split('\n')
    .map(Number)
    .filter((group) => group > 1);
}
