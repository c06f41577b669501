import { readdirSync, readFileSync } from 'node:fs';

/**
 * The process groups of the sessions that these processes lead or once led, by leader. Only Linux tells; elsewhere
 * the answer is empty. It reads a file for every process of the machine, so ask for many sessions at once.
 */
export function groupsBySession(leaders: number[]): Map<number, Set<number>> {
  const sessions = new Map<number, Set<number>>();
  if (process.platform !== 'linux' || leaders.length === 0) return sessions;
  for (const pid of readdirSync('/proc').filter((name) => /^\d/.test(name))) {
    const [, , group = 0, session = 0] = statusFields(pid).map(Number);
    // A signal to "group" 0 or 1 would reach the back end itself, or every process of the user.
    if (group > 1 && leaders.includes(session)) sessions.set(session, (sessions.get(session) ?? new Set()).add(group));
  }
  return sessions;
}

/** State, parent, group and session; nothing when the process has gone meanwhile. */
function statusFields(pid: string): string[] {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // They follow the program's name, which may hold blanks and brackets.
    return status.slice(status.lastIndexOf(')') + 2).split(' ', 4);
  } catch {
    return [];
  }
}
