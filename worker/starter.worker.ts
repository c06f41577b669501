// Starts processes for the back end: the system copies a process to start another one, and this one is small.

import { spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import type { StartOrder, StartReport } from '#bridge';

const report = (message: StartReport, stream?: Socket) => process.send?.(message, stream);

process.on('message', ({ id, cmd, args, cwd, env }: StartOrder) => {
  const child = spawn(cmd, args, { cwd, env, detached: true });
  const { pid } = child.on('error', () => {});
  // Nobody waits for a process that cannot be started.
  if (pid === undefined) return;
  child.on('exit', (exitCode, signal) => report({ id, exitCode, signal }));
  for (const stream of [child.stdin, child.stdout, child.stderr]) report({ id, pid }, stream as Socket);
});
process.on('disconnect', () => process.exit());
