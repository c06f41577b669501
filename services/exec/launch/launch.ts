import { spawn } from 'node:child_process';
import type { Socket } from 'node:net';
import type { Writable } from 'node:stream';
import type { OutputStream } from '#bridge';
import { ownLoopPass } from '#services/base';
import { forgetMark, markChild } from './crash-watch';
import { withTerminalsHidden } from './hide-terminals';
import { trackProcessGroup } from './process-group';
import { startElsewhere } from './starter';

/** After the exit, a process left behind may hold the pipes open: output is awaited only while it keeps coming. */
const DRAIN_QUIET_MS = 250;
const DRAIN_MAX_MS = 1000;
const STREAMS = ['stdout', 'stderr'] as const;

export interface ProcessSpec {
  cmd: string;
  args: string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** The input is closed unless this is set. */
  hasInput?: boolean;
  /** On Windows: the arguments are quoted already. */
  windowsVerbatimArguments?: boolean;
}

export interface ProcessEnding {
  exitCode: number | null;
  signal: string | null;
  /** Set when the process never ran, as when its executable is missing. */
  error?: string;
}

export interface LaunchedProcess {
  pid: number | null;
  /** Only with `hasInput`. A failed write is told to its callback alone. */
  input: Writable | null;
  /** False from the exit on, while the last output may still be on its way. */
  readonly running: boolean;
  /** Settles after the last output was handed over, and never rejects. */
  finished: Promise<ProcessEnding>;
  /** Ends the process and everything it started: SIGTERM by default, SIGKILL a second later. */
  end(signal?: NodeJS.Signals): void;
}

/** A process that leads a session, and its end. */
export interface StartedProcess {
  /** Missing when the start has failed. */
  pid?: number;
  input: Writable | null;
  /** Null when the back end is out of file descriptors. */
  output: Record<OutputStream, Socket | null>;
  /** Settles at the exit, when the last output may still be on its way. */
  exited: Promise<ProcessEnding>;
}

export type OnOutput = (stream: OutputStream, text: string) => void;

/**
 * Starts a process in a process group that is killed at quit. `onOutput` receives whole
 * characters, however the reads split them. Rejects when the arguments cannot be passed to a process at all.
 */
export async function launch({ env, ...spec }: ProcessSpec, onOutput: OnOutput): Promise<LaunchedProcess> {
  const mark = markChild();
  const marked = { ...spec, env: { ...env, ...mark } };
  // This rejects when the starter has died. The process may run all the same, so its mark stays and ends it with us.
  const started = await startElsewhere(marked);
  try {
    return followProcess(started ?? (await startHere(marked)), onOutput);
  } finally {
    forgetMark(mark);
  }
}

async function startHere(spec: ProcessSpec): Promise<StartedProcess> {
  const { cmd, args, cwd, env, hasInput, windowsVerbatimArguments } = spec;
  // This holds up the back end until the system has run the process, and several may be due at once.
  await ownLoopPass();
  const options = { cwd, env, windowsHide: true, windowsVerbatimArguments, detached: process.platform !== 'win32' };
  const child = withTerminalsHidden(
    (stdio) => spawn(cmd, args, { ...options, stdio }),
    [hasInput ? 'pipe' : 'ignore', 'pipe', 'pipe'],
  );
  const exited = new Promise<ProcessEnding>((resolve) => {
    child.on('error', ({ message }) => resolve({ exitCode: null, signal: null, error: message }));
    child.on('exit', (exitCode, signal) => resolve({ exitCode, signal }));
  });
  const output = { stdout: child.stdout as Socket | null, stderr: child.stderr as Socket | null };
  return { pid: child.pid, input: child.stdin, output, exited };
}

/** Takes charge of a process: of its group, its output and its end. */
export function followProcess({ pid, input, output, exited }: StartedProcess, onOutput: OnOutput): LaunchedProcess {
  let running = true;
  input?.on('error', () => {});
  const group = pid === undefined ? undefined : trackProcessGroup(pid);
  for (const name of STREAMS) {
    const pipe = output[name];
    pipe?.setEncoding('utf8').on('data', (text: string) => {
      onOutput(name, text);
      // Node would read 2 MB of a flood before it turns to anything else. After the exit, no read may be put off.
      if (!running) return;
      pipe.pause();
      setImmediate(() => pipe.resume());
    });
  }

  const finished = exited.then(async (ending) => {
    running = false;
    group?.leaderExited();
    await drained(STREAMS.flatMap((name) => output[name] ?? []));
    return ending;
  });

  return {
    pid: pid ?? null,
    input,
    get running() {
      return running;
    },
    finished,
    end: (signal) => group?.end(signal),
  };
}

/** The exit can be reported before the last output has been read. */
function drained(pipes: Socket[]): Promise<void> {
  const deadline = performance.now() + DRAIN_MAX_MS;
  const open = new Set(pipes.filter((pipe) => !pipe.closed));
  let lastOutputAt = performance.now();
  let timer: NodeJS.Timeout | undefined;

  return new Promise((resolve) => {
    function finish(): void {
      clearTimeout(timer);
      // The pipes stay open and their output is dropped: closing them would end a server left running on purpose.
      for (const pipe of open) pipe.removeAllListeners('data').resume().unref();
      open.clear();
      resolve();
    }

    function finishWhenQuiet(): void {
      const waitMs = Math.min(lastOutputAt + DRAIN_QUIET_MS, deadline) - performance.now();
      if (waitMs <= 0 || open.size === 0) finish();
      // After a stall the timer fires before the waiting output is read; `setImmediate` runs after that read.
      else timer = setTimeout(() => setImmediate(finishWhenQuiet), waitMs);
    }

    for (const pipe of open) {
      pipe.on('data', () => (lastOutputAt = performance.now()));
      pipe.once('close', () => open.delete(pipe) && open.size === 0 && finish());
    }
    finishWhenQuiet();
  });
}
