// A program that is killed cannot end what it has started. So a small shell reads from a pipe which sessions are
// running, and when the pipe closes, it kills those that it was last told of.

import { type StdioOptions, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Socket } from 'node:net';
import { withTerminalsHidden } from './hide-terminals';

const WINDOWS = process.platform === 'win32';
const NO_MARK = 'none';

/**
 * A line holds the marks of the processes that are just being started, if any, and the leaders of all running
 * sessions. Without /proc, as on macOS, only the leaders' own groups are found.
 */
const SCRIPT = `
exec 2>/dev/null
# Ours may name a folder that commands can write to.
PATH=/usr/bin:/bin
while read -r line; do last=$line; done
# An empty mark would stand for the processes of every other run too.
case $last in '' | ${NO_MARK}) exit ;; esac
leaders=" $last "

# What follows the program's name: state, parent, group and session.
fields_of() { read -r fields < "$1/stat" && fields=\${fields##*) }; }

# Until a new process runs its own program, it does not show its mark.
sleep 0.5
for file in $(grep -lE "OSKAVEL_CHILD=(\${last%% *})" /proc/[0-9]*/environ); do
  fields_of "\${file%/environ}" && set -- $fields && leaders="$leaders$4 "
done
for leader in $leaders; do kill -s KILL -- "-$leader"; done
for process in /proc/[0-9]*; do
  fields_of "$process" && set -- $fields || continue
  case "$leaders" in *" $4 "*) kill -s KILL -- "-$3" ;; esac
done`;

let input: Socket | undefined;
let sessions: number[] = [];
const marks = new Set<NodeJS.ProcessEnv>();

/**
 * To be called before a process is started, whose environment the answer joins: the process is found by that if we are
 * killed before its id is known. From then on the mark must be forgotten, since a program that the process leaves
 * behind on purpose, like an editor, has it too.
 */
export function markChild(): NodeJS.ProcessEnv {
  const mark = { OSKAVEL_CHILD: randomUUID() };
  marks.add(mark);
  tell();
  return mark;
}

export function forgetMark(mark: NodeJS.ProcessEnv): void {
  marks.delete(mark);
  tell();
}

/** Replaces the list of the sessions that must not outlive us. They are named by their leaders. */
export function killAtCrash(leaders: number[]): void {
  sessions = leaders;
  tell();
}

/** Windows has no shell for this. */
function tell(): void {
  if (WINDOWS) return;
  input ??= startWatch();
  const anyMark = [...marks].map(({ OSKAVEL_CHILD }) => OSKAVEL_CHILD).join('|') || NO_MARK;
  input.write(`${[anyMark, ...sessions].join(' ')}\n`);
}

function startWatch(): Socket {
  // In a session of its own, neither Ctrl+C nor the end of our terminal reaches it.
  const options = { cwd: '/', detached: true };
  const start = (stdio: StdioOptions) => spawn('/bin/sh', ['-c', SCRIPT], { ...options, stdio });
  const watch = withTerminalsHidden(start, ['pipe', 'pipe', 'pipe']);
  watch.on('error', () => {}).unref();
  for (const stream of watch.stdio) (stream as Socket | null)?.unref();
  return (watch.stdin as Socket).on('error', () => {}).on('close', () => (input = undefined));
}
