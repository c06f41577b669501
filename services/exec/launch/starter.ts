// To start a process, Linux copies the one that asks for it, and copying the back end holds it up for longer than some
// commands run. So the small worker/starter.worker.ts is asked to start it, and connects its streams to the back end.

import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { createServer, type Socket } from 'node:net';
import type { Off, StartOrder, StartReport } from '#bridge';
import { workerPath } from '#services/base';
import { withTerminalsHidden } from './hide-terminals';
import type { ProcessEnding, ProcessSpec, StartedProcess } from './launch';
import { ignoringFailure, trackProcessGroup } from './process-group';

const STREAM_NAME_LENGTH = `${randomUUID()}0`.length;
/** Hundreds of processes may be started while the back end stands still. */
const MAX_WAITING_STREAMS = 4096;
/** Only strangers say nothing for so long. */
const SILENCE_MS = 30_000;

let isOn = false;
let starter: ChildProcess | undefined;
let isReady = false;
/** Has an event for each stream, start and end of a process. An error means that none will come any more. */
const arrivals = new EventEmitter().setMaxListeners(0).on('error', () => {});

/** Before and after, and on other systems, the back end starts every process itself. */
export function runStarter(): Off {
  isOn = process.platform === 'linux';
  if (isOn) starter ??= startStarter();
  return () => {
    isOn = isReady = false;
    starter?.disconnect();
  };
}

/** Answers undefined while there is no starter, for which nobody should have to wait. Rejects when it dies meanwhile. */
export async function startElsewhere(spec: ProcessSpec): Promise<StartedProcess | undefined> {
  if (!isOn) return undefined;
  starter ??= startStarter();
  if (!isReady) return undefined;

  const { cmd, args, cwd, env, hasInput = false } = spec;
  const id = randomUUID();
  let pid: number | undefined;
  const exited = arrival<ProcessEnding>(`end ${id}`).catch((): ProcessEnding => {
    // Nobody would learn how the process ends.
    if (pid) killSession(pid);
    return { exitCode: null, signal: 'SIGKILL' };
  });
  const started = Promise.all([
    arrival<number | undefined>(`start ${id}`),
    hasInput ? arrival<Socket>(`stream ${id}0`) : null,
    arrival<Socket>(`stream ${id}1`),
    arrival<Socket>(`stream ${id}2`),
  ]);
  starter.send({ id, cmd, args, cwd, env, hasInput } satisfies StartOrder, () => {});

  const [ownPid, input = null, stdout = null, stderr = null] = await started;
  pid = ownPid;
  // Only a stream that is read notices its end.
  input?.resume();
  return { pid, input, output: { stdout, stderr }, exited };
}

function killSession(pid: number): void {
  const group = trackProcessGroup(pid);
  ignoringFailure(() => group.end('SIGKILL'));
  group.leaderExited();
}

async function arrival<Value>(name: string): Promise<Value> {
  const [value] = await once(arrivals, name);
  return value;
}

function startStarter(): ChildProcess {
  const name = `oskavel-starter-${randomUUID()}`;
  const server = createServer(receiveStream)
    .listen({ path: `\0${name}`, backlog: MAX_WAITING_STREAMS })
    .unref();
  const child = withTerminalsHidden(
    (stdio) => fork(workerPath('starter'), [name], { execArgv: [], detached: true, stdio }),
    ['ignore', 'ignore', 'ignore', 'ipc'],
  );
  const group = child.pid === undefined ? undefined : trackProcessGroup(child.pid);
  child.on('message', receiveReport).on('error', () => {});
  child.on('exit', () => {
    group?.leaderExited();
    server.close();
    starter = undefined;
    isReady = false;
    arrivals.emit('error', new Error('The process that starts others has ended'));
  });
  // Whoever is owed a lost stream would wait for ever.
  server.on('error', () => child.kill('SIGKILL'));
  child.unref();
  child.channel?.unref();
  return child;
}

function receiveReport(report: StartReport): void {
  if (report === 'ready') isReady = true;
  else if ('ending' in report) arrivals.emit(`end ${report.id}`, report.ending);
  else arrivals.emit(`start ${report.id}`, report.pid);
}

function receiveStream(stream: Socket): void {
  stream.on('error', () => {}).setTimeout(SILENCE_MS, () => stream.destroy());
  stream.once('readable', () => {
    stream.setTimeout(0);
    // Any process of the machine can connect, but only the starter knows a name.
    const isExpected = arrivals.emit(`stream ${stream.read(STREAM_NAME_LENGTH)}`, stream);
    if (!isExpected) stream.destroy();
  });
}
