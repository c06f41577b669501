// Starts processes for the back end, and connects their streams to it.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { setTimeout } from 'node:timers/promises';
import type { StartOrder, StartReport } from '#bridge';

const RETRY_MS = 20;
const address = `\0${process.argv[2]}`;
const report = (message: StartReport) => process.send?.(message);

async function start({ id, hasInput, cmd, args, cwd, env }: StartOrder): Promise<void> {
  const names = [hasInput && `${id}0`, `${id}1`, `${id}2`];
  const streams = await Promise.all(names.map((name) => (name ? connectStream(name) : 'ignore')));
  const fail = ({ message: error }: Error) => report({ id, ending: { exitCode: null, signal: null, error } });
  try {
    const child = spawn(cmd, args, { cwd, env, stdio: streams, detached: true });
    report({ id, pid: child.pid });
    child.on('error', fail);
    child.on('exit', (exitCode, signal) => report({ id, ending: { exitCode, signal } }));
  } catch (error) {
    report({ id });
    fail(error as Error);
  }
  for (const stream of streams) if (typeof stream === 'object') stream.destroy();
}

async function connectStream(name: string): Promise<Socket> {
  // Paused, it leaves what the back end writes to the process.
  const stream = connect(address).pause();
  try {
    await once(stream, 'connect');
  } catch {
    // More connections are waiting for the back end than the system allows.
    await setTimeout(RETRY_MS);
    return connectStream(name);
  }
  stream.write(name);
  return stream;
}

process.on('message', start);
process.on('disconnect', () => process.exit());
report('ready');
