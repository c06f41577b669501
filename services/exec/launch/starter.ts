// To start a process, the system copies the one that asks for it, and copying the back end holds it up for longer than
// some commands run. So what can be started ahead of its use is started by the small worker/starter.worker.ts.

import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Socket } from 'node:net';
import type { StartOrder, StartReport } from '#bridge';
import { workerPath } from '#services/base';
import { withTerminalsHidden } from './hide-terminals';
import type { ProcessEnding, ProcessSpec, StartedProcess } from './launch';
import { ignoringFailure, trackProcessGroup } from './process-group';

interface Order {
  pid?: number;
  streams: Socket[];
  exited: Promise<ProcessEnding>;
  reportExit(ending: ProcessEnding): void;
  onStart(process: StartedProcess): void;
}

let starter: ChildProcess | undefined;
const orders = new Map<string, Order>();

/** `onStart` is never called for a process that cannot be started. No process may write before it has read. */
export function startElsewhere({ cmd, args, cwd, env }: ProcessSpec, onStart: Order['onStart']): void {
  const id = randomUUID();
  let reportExit: Order['reportExit'] = () => {};
  const exited = new Promise<ProcessEnding>((resolve) => (reportExit = resolve));
  orders.set(id, { streams: [], exited, reportExit, onStart });
  starter ??= startStarter();
  starter.send({ id, cmd, args, cwd, env } satisfies StartOrder, () => {});
}

export function endStarter(): void {
  starter?.kill('SIGKILL');
}

function startStarter(): ChildProcess {
  const options = { execArgv: [], detached: true };
  const streams = ['ignore', 'ignore', 'ignore', 'ipc'] as const;
  const child = withTerminalsHidden((stdio) => fork(workerPath('starter'), { ...options, stdio }), [...streams]);
  child.on('message', (report, stream) => receive(report as StartReport, stream as Socket | undefined));
  // It does not notice our death while it hands over streams.
  const group = child.pid === undefined ? undefined : trackProcessGroup(child.pid);
  child
    .on('error', () => {})
    .on('exit', () => {
      group?.leaderExited();
      giveUpOrders();
    });
  child.unref();
  child.channel?.unref();
  return child;
}

function receive(report: StartReport, stream?: Socket): void {
  const order = orders.get(report.id);
  if (!order) return;
  if ('exitCode' in report) {
    orders.delete(report.id);
    order.reportExit({ exitCode: report.exitCode, signal: report.signal });
  } else {
    order.pid = report.pid;
    if (stream) order.streams.push(stream.unref());
    const [input = null, stdout, stderr] = order.streams;
    if (stdout && stderr) order.onStart({ pid: order.pid, input, output: { stdout, stderr }, exited: order.exited });
  }
}

/** Nobody would learn how the processes of a dead starter end. */
function giveUpOrders(): void {
  starter = undefined;
  for (const { pid, reportExit } of orders.values()) {
    if (pid) ignoringFailure(() => process.kill(-pid, 'SIGKILL'));
    reportExit({ exitCode: null, signal: 'SIGKILL' });
  }
  orders.clear();
}
