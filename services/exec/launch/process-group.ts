// A signal to a shell or to a sandbox wrapper leaves what they started running. So every child leads a session and
// a process group of its own, and signals go to the group. Some programs, like `timeout` and interactive shells, make
// further groups, so on Linux every group of the session is signalled. A child is remembered until all are empty.

import { execFile, spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '#services/base';
import { killAtCrash } from './crash-watch';
import { groupsBySession } from './process-sessions';

const SIGKILL_GRACE_MS = 1000;
/** The number of an empty group may be given to a stranger, so it must be forgotten soon. */
const EMPTY_CHECK_MS = 500;
const WINDOWS = process.platform === 'win32';
const LINUX = process.platform === 'linux';

interface ProcessGroup {
  /** Signals every member, and kills whoever is left a second later. Throws when the signal is not permitted. */
  end(signal?: NodeJS.Signals): void;
  /** To be called at the exit of the first process. What it left behind can still be ended, and is at quit. */
  leaderExited(): void;
}

interface Leader {
  pid: number;
  hasExited: boolean;
  /** The groups of its session, as last seen. */
  groups: number[];
}

// Children belong to this process, whichever run started them.
const leaders = new Set<Leader>();
let isEmptyCheckDue = false;

/** `pid` must lead its session, as a `detached` child and the shell of a pseudo-terminal do; off Linux, its group. */
export function trackProcessGroup(pid: number): ProcessGroup {
  const leader = { pid, hasExited: false, groups: [pid] };
  leaders.add(leader);
  updateCrashWatch();

  function send(signal: NodeJS.Signals): void {
    if (!isTracked(leader)) return;
    try {
      // The shell first, or it would go on to its next command when the present one ends.
      process.kill(-pid, signal);
    } catch (error) {
      if (errorCode(error) !== 'ESRCH') throw error;
    } finally {
      signalFurtherGroups([pid], signal);
    }
  }

  if (WINDOWS) {
    return {
      end: () => void (leaders.has(leader) && execFile(...taskkill(pid), { windowsHide: true }, () => {})),
      // Windows finds a tree only from its living root.
      leaderExited: () => void leaders.delete(leader),
    };
  }
  return {
    end(signal = 'SIGTERM') {
      send(signal);
      setTimeout(() => ignoringFailure(() => send('SIGKILL')), SIGKILL_GRACE_MS).unref();
    },
    leaderExited() {
      leader.hasExited = true;
      // Reading the sessions takes milliseconds, which the command's result should not wait for.
      if (LINUX || hasMembers(pid)) checkForEmptySoon();
      else forget(leader);
    },
  };
}

/** For quitting, which waits for nobody. */
export function killAllProcessGroups(): void {
  const pids = [...leaders].filter(isTracked).map(({ pid }) => pid);
  for (const pid of pids) {
    if (WINDOWS) spawnSync(...taskkill(pid), { windowsHide: true });
    else ignoringFailure(() => process.kill(-pid, 'SIGKILL'));
  }
  signalFurtherGroups(pids, 'SIGKILL');
  leaders.clear();
  updateCrashWatch();
}

function forget(leader: Leader): void {
  leaders.delete(leader);
  updateCrashWatch();
}

function updateCrashWatch(): void {
  killAtCrash([...leaders].map(({ pid }) => pid));
}

function signalFurtherGroups(pids: number[], signal: NodeJS.Signals): void {
  for (const [pid, groups] of groupsBySession(pids)) {
    for (const group of groups) if (group !== pid) ignoringFailure(() => process.kill(-group, signal));
  }
}

/** Linux gives the number of an exited leader to another process only when its session is empty. */
function isTracked(leader: Leader): boolean {
  if (LINUX && leader.hasExited && existsSync(`/proc/${leader.pid}`)) forget(leader);
  return leaders.has(leader);
}

function checkForEmptySoon(): void {
  if (!isEmptyCheckDue) setTimeout(forgetEmptySessions, EMPTY_CHECK_MS).unref();
  isEmptyCheckDue = true;
}

function forgetEmptySessions(): void {
  isEmptyCheckDue = false;
  const exited = [...leaders].filter((leader) => leader.hasExited && isTracked(leader));
  const perhapsEmpty = exited.filter(({ groups }) => !groups.some(hasMembers));
  const sessions = groupsBySession(perhapsEmpty.map(({ pid }) => pid));
  for (const leader of perhapsEmpty) {
    leader.groups = [...(sessions.get(leader.pid) ?? [])];
    if (leader.groups.length === 0) forget(leader);
  }
  if (exited.some(isTracked)) checkForEmptySoon();
}

function hasMembers(group: number): boolean {
  try {
    return process.kill(-group, 0);
  } catch {
    return false;
  }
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
