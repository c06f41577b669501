// On Linux every child inherits our side of each open terminal: node-pty leaves that descriptor inheritable, and
// Node cannot change it. A sandboxed command could then type into the user's shell, which runs outside the sandbox.

import type { IOType, StdioOptions } from 'node:child_process';
import { closeSync, openSync, readdirSync } from 'node:fs';
import { linkTarget } from './links';

const DESCRIPTORS = '/proc/self/fd';

/** Gives `start` the streams for a child: those that it is to have, and /dev/null in the place of each terminal. */
export function withTerminalsHidden<Child>(start: (stdio: StdioOptions) => Child, streams: (IOType | 'ipc')[]): Child {
  const terminals = process.platform === 'linux' ? openTerminals() : [];
  if (terminals.length === 0) return start(streams);

  const nothing = openSync('/dev/null', 'r');
  const streamAt = (fd: number) => streams[fd] ?? (terminals.includes(fd) ? nothing : 'ignore');
  try {
    return start(Array.from({ length: Math.max(streams.length - 1, ...terminals) + 1 }, (_, fd) => streamAt(fd)));
  } finally {
    closeSync(nothing);
  }
}

function openTerminals(): number[] {
  return readdirSync(DESCRIPTORS)
    .filter((fd) => linkTarget(`${DESCRIPTORS}/${fd}`)?.endsWith('/ptmx'))
    .map(Number);
}
