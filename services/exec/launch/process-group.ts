// A signal to a shell or to a sandbox wrapper leaves what they started running. So every child leads a process
// group of its own, the signal goes to the group, and the group is remembered until its last member is gone.

import { execFile, spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { errorCode } from '#services/base';

const SIGKILL_GRACE_MS = 1000;
/** The number of an empty group may be given to a stranger, so it must be forgotten soon. */
const EMPTY_CHECK_MS = 500;
const WINDOWS = process.platform === 'win32';

export interface ProcessGroup {
  /** Signals every member, and kills whoever is left a second later. Throws when the signal is not permitted. */
  end(signal?: NodeJS.Signals): void;
  /** To be called at the exit of the first process. What it left behind can still be ended, and is at quit. */
  leaderExited(): void;
}

const liveGroups = new Set<{ pid: number }>();

/** `pid` must lead its group, as a `detached` child and the shell of a pseudo-terminal do. */
export function trackProcessGroup(pid: number): ProcessGroup {
  const group = { pid };
  liveGroups.add(group);

  function send(signal: NodeJS.Signals | 0): void {
    if (!liveGroups.has(group)) return;
    try {
      process.kill(-pid, signal);
    } catch (error) {
      liveGroups.delete(group);
      if (errorCode(error) !== 'ESRCH') throw error;
    }
  }

  function forgetWhenEmpty(): void {
    ignoringFailure(() => send(0));
    if (liveGroups.has(group)) setTimeout(forgetWhenEmpty, EMPTY_CHECK_MS).unref();
  }

  if (WINDOWS) {
    return {
      end: () => void (liveGroups.has(group) && execFile(...taskkill(pid), { windowsHide: true }, () => {})),
      // Windows finds a tree only from its living root.
      leaderExited: () => void liveGroups.delete(group),
    };
  }
  return {
    end(signal = 'SIGTERM') {
      send(signal);
      setTimeout(() => ignoringFailure(() => send('SIGKILL')), SIGKILL_GRACE_MS).unref();
    },
    leaderExited: forgetWhenEmpty,
  };
}

/** For quitting, which waits for nobody. */
export function killAllProcessGroups(): void {
  for (const { pid } of liveGroups) {
    if (WINDOWS) spawnSync(...taskkill(pid), { windowsHide: true });
    else ignoringFailure(() => process.kill(-pid, 'SIGKILL'));
  }
  liveGroups.clear();
}

/** For signals that nobody could do anything about if they failed. */
export function ignoringFailure(signalling: () => void): void {
  try {
    signalling();
  } catch {}
}

export function windowsSystemFolder(): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', 'System32');
}

function taskkill(pid: number): [string, string[]] {
  return [join(windowsSystemFolder(), 'taskkill.exe'), ['/T', '/F', '/PID', String(pid)]];
}
