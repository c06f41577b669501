// Runs JavaScript that a user or a model wrote. Every running script has a thread of its own, so a busy one holds up
// nothing else and can be ended at any point. worker/script.worker.ts is the other side.

import { randomUUID } from 'node:crypto';
import { on } from 'node:events';
import { setImmediate as nextLoopPass } from 'node:timers/promises';
import { MessageChannel, type MessagePort, Worker } from 'node:worker_threads';
import type { HostCall, ScriptOrder, ScriptReport } from '#bridge';
import { errorMessage, isRecord, listOf, MAX_TIMER_MS, parseJson, workerPath } from '#services/base';

/** Threads whose script ended by itself are used again, because starting one takes far longer than a hook runs. */
const MAX_IDLE_THREADS = 2;

export interface Script {
  /** The file name in the script's stack traces. */
  name: string;
  /**
   * The source of a function `(host, input)`, which runs first and defines the script's globals.
   * `host(name, ...args)` calls one of `functions`.
   */
  setup: string;
  input?: unknown;
  /** The value of its last expression, awaited when it is a promise, is the result. */
  source: string;
  /** What one of these returns or throws, it returns or throws in the script; a promise stays a promise. */
  functions: Record<string, (...args: unknown[]) => unknown>;
  /** Counted from the script's start, waiting included. */
  timeoutMs: number;
  signal?: AbortSignal;
}

interface Thread {
  worker: Worker;
  replies: MessagePort;
  replied: Int32Array;
}

/** They hold nothing of a run, and do not keep the process alive. */
const idleThreads = new Set<Thread>();

/** Input, arguments, answers and the result cross as JSON text. Rejects with what the script threw. */
export async function runScript(script: Script): Promise<unknown> {
  script.signal?.throwIfAborted();
  const { name, setup, source } = script;
  const order: ScriptOrder = { kind: 'run', name, setup, source, input: JSON.stringify({ value: script.input }) };
  const thread = takeThread();
  let ending: unknown;
  try {
    thread.worker.postMessage(order);
    ending = parseJson(await serve(thread, script));
  } catch (error) {
    void thread.worker.terminate();
    throw error;
  }
  putBack(thread);
  if (!isRecord(ending)) throw new Error('Script failed');
  const { value, error } = ending;
  if (isRecord(error)) throw Object.assign(new Error(String(error.message)), { name: String(error.name ?? 'Error') });
  return value;
}

export function stopIdleScriptThreads(): void {
  for (const { worker } of idleThreads) void worker.terminate();
  idleThreads.clear();
}

/** Answers the script's calls until it ends. Rejects when the thread cannot be used again. */
async function serve({ worker, replies, replied }: Thread, { functions, timeoutMs, signal }: Script): Promise<string> {
  const stop = new AbortController();
  const abort = () => stop.abort(signal?.reason);
  let timer: NodeJS.Timeout | undefined;
  let running = true;
  const settle = (answer: string) => running && worker.postMessage({ kind: 'settle', answer } satisfies ScriptOrder);
  signal?.addEventListener('abort', abort);
  try {
    const reports = on(worker, 'message', { signal: stop.signal }) as AsyncIterable<[ScriptReport]>;
    for await (const [report] of reports) {
      stop.signal.throwIfAborted();
      if (report.kind === 'ended') return report.ending;
      if (report.kind === 'started') {
        // After a stall of this thread the timer fires before a waiting report is read; `setImmediate` runs after that.
        const timeOut = () => stop.abort(new Error(`Script timed out after ${timeoutMs} ms`));
        timer = setTimeout(() => setImmediate(timeOut), Math.min(timeoutMs, MAX_TIMER_MS));
      } else {
        replies.postMessage(callHost(functions, report, settle));
        Atomics.store(replied, 0, 1);
        Atomics.notify(replied, 0);
        // A port hands over up to a thousand messages in one stretch while they keep coming.
        await nextLoopPass();
      }
    }
    throw new Error('Script ended without an answer');
  } catch (error) {
    throw stop.signal.reason ?? error;
  } finally {
    running = false;
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

/** The reply that the script waits for. Of a promise it only says that the answer comes later, through `settle`. */
function callHost(functions: Script['functions'], call: HostCall, settle: (answer: string) => void): string {
  try {
    const hostFunction = Object.hasOwn(functions, call.name) && functions[call.name];
    if (!hostFunction) throw new Error(`${call.name} is not a host function`);
    const value = hostFunction(...listOf(parseJson(call.args)));
    if (!(value instanceof Promise)) return JSON.stringify({ value });
    const later = randomUUID();
    void value
      .then((value) => JSON.stringify({ later, value }))
      .catch((error) => JSON.stringify({ later, ...failure(error) }))
      .then(settle);
    return JSON.stringify({ later });
  } catch (error) {
    return JSON.stringify(failure(error));
  }
}

function failure(error: unknown) {
  return { error: { name: error instanceof Error ? error.name : 'Error', message: errorMessage(error) } };
}

function takeThread(): Thread {
  const [thread = startThread()] = idleThreads;
  idleThreads.delete(thread);
  thread.worker.ref();
  return thread;
}

function putBack(thread: Thread): void {
  thread.worker.unref();
  if (idleThreads.size < MAX_IDLE_THREADS) idleThreads.add(thread);
  else void thread.worker.terminate();
}

function startThread(): Thread {
  const { port1, port2 } = new MessageChannel();
  const replied = new Int32Array(new SharedArrayBuffer(4));
  const workerData = { replies: port2, replied };
  const worker = new Worker(workerPath('script'), { workerData, transferList: [port2], execArgv: [] });
  const thread = { worker, replies: port1, replied };
  worker.on('error', () => idleThreads.delete(thread));
  return thread;
}
