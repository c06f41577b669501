// On Linux every child inherits our side of each open terminal: node-pty leaves that descriptor inheritable, and
// Node cannot change it. A sandboxed command could then type into the user's shell, which runs outside the sandbox.

import type { StdioOptions } from 'node:child_process';
import { closeSync, openSync, readdirSync } from 'node:fs';
import { linkTarget } from './links';

const DESCRIPTORS = '/proc/self/fd';
const STANDARD_STREAMS = ['ignore', 'pipe', 'pipe'] as const;

/** Gives `start` the streams for a child: closed input, piped output, and /dev/null in the place of each terminal. */
export function withTerminalsHidden<Child>(start: (stdio: StdioOptions) => Child): Child {
  const terminals = process.platform === 'linux' ? openTerminals() : [];
  if (terminals.length === 0) return start([...STANDARD_STREAMS]);

  const nothing = openSync('/dev/null', 'r');
  const streamAt = (fd: number) => STANDARD_STREAMS[fd] ?? (terminals.includes(fd) ? nothing : 'ignore');
  try {
    return start(Array.from({ length: Math.max(...terminals) + 1 }, (_, fd) => streamAt(fd)));
  } finally {
    closeSync(nothing);
  }
}

function openTerminals(): number[] {
  return readdirSync(DESCRIPTORS)
    .filter((fd) => linkTarget(`${DESCRIPTORS}/${fd}`)?.endsWith('/ptmx'))
    .map(Number);
}
