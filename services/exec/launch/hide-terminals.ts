// On Linux every child inherits our side of each open terminal: node-pty leaves that descriptor inheritable, and
// Node cannot change it. A sandboxed command could then type into the user's shell, which runs outside the sandbox.

import type { IOType, StdioOptions } from 'node:child_process';
import { closeSync, openSync, readdirSync } from 'node:fs';
import { linkTarget } from './links';

const DESCRIPTORS = '/proc/self/fd';

/** Gives `start` the streams for a child: its input, piped output, and /dev/null in the place of each terminal. */
export function withTerminalsHidden<Child>(start: (stdio: StdioOptions) => Child, input: IOType = 'ignore'): Child {
  const standardStreams: IOType[] = [input, 'pipe', 'pipe'];
  const terminals = process.platform === 'linux' ? openTerminals() : [];
  if (terminals.length === 0) return start(standardStreams);

  const nothing = openSync('/dev/null', 'r');
  const streamAt = (fd: number) => standardStreams[fd] ?? (terminals.includes(fd) ? nothing : 'ignore');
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
