import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { BackgroundShell, BackgroundShellArgs, BgExitEvent, BgLineEvent, OutputStream } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { appendCapped, keepEnd } from '../capture';
import type { LaunchedProcess, ProcessEnding } from '../launch/launch';
import { ignoringFailure, killAllProcessGroups } from '../launch/process-group';
import { startShell } from '../launch/start-shell';
import { OUTPUT_CAPS, STDERR_CAP } from '../shell-result';
import { lineSplitter } from './lines';

export const BUS_MAX_LISTENERS = 50;

export const shellBackgroundBus = new EventEmitter<{
  /** The lines of one read, just before each becomes a "bg-line": for work that is too slow line by line. */
  'bg-lines-ahead': [processId: string, lines: string[]];
  'bg-line': [BgLineEvent];
  'bg-exit': [BgExitEvent];
}>().setMaxListeners(BUS_MAX_LISTENERS);

/** In start order. A shell stays listed, in whatever state, until it is destroyed. */
const bgSessions = perRun(() => new Map<string, { shell: BackgroundShell; child?: LaunchedProcess }>());

/** Answers once the command runs. A refused start is a shell too: a failed one, with the reason in `stderr`. */
export async function executeShellCommandInBackground(
  args: BackgroundShellArgs,
  workspaceRoot: string,
): Promise<BackgroundShell> {
  const id = randomUUID();
  const startedAt = Date.now();
  const lines = { stdout: linePublisher(id, 'stdout'), stderr: linePublisher(id, 'stderr') };

  const start = await startShell({ ...args }, workspaceRoot, (stream, chunk) => {
    shell.bytesWritten += chunk.length;
    shell[stream] = appendCapped(shell[stream], chunk, OUTPUT_CAPS[stream]).text;
    if (args.emitLines !== false) lines[stream].push(chunk);
  });
  const child = 'child' in start ? start.child : undefined;
  const shell: BackgroundShell = {
    id,
    command: start.command,
    cwd: start.cwd,
    pid: child?.pid ?? null,
    startedAt,
    status: child ? 'running' : 'failed',
    exitCode: null,
    signal: null,
    stdout: '',
    stderr: 'error' in start ? start.error : '',
    bytesWritten: 0,
  };
  bgSessions().set(id, { shell, child });

  child?.finished.then((ending) => {
    lines.stdout.flush();
    lines.stderr.flush();
    recordEnding(shell, ending);
  });
  return { ...shell };
}

function linePublisher(processId: string, stream: OutputStream) {
  return lineSplitter((lines) => {
    const at = Date.now();
    shellBackgroundBus.emit('bg-lines-ahead', processId, lines);
    for (const line of lines) shellBackgroundBus.emit('bg-line', { processId, stream, line, at });
  });
}

function recordEnding(shell: BackgroundShell, { exitCode, signal, error }: ProcessEnding): void {
  shell.exitCode = exitCode;
  shell.signal = signal;
  shell.status = error || exitCode ? 'failed' : 'exited';
  const durationMs = Date.now() - shell.startedAt;
  if (error) shell.stderr = keepEnd(`${shell.stderr}\n${error}`, STDERR_CAP);
  else shellBackgroundBus.emit('bg-exit', { processId: shell.id, exitCode, signal, durationMs });
}

export function getBackgroundShell(processId: string): BackgroundShell | null {
  const session = bgSessions().get(processId);
  return session ? { ...session.shell } : null;
}

export function listBackgroundShells(): BackgroundShell[] {
  return [...bgSessions().values()].map(({ shell }) => ({ ...shell }));
}

/** Whether the signal was sent. The status stays "running" until the exit arrives. */
export function killBackgroundShell(processId: string, signal: NodeJS.Signals = 'SIGTERM'): boolean {
  const { shell, child } = bgSessions().get(processId) ?? {};
  if (!child || shell?.status !== 'running') return false;
  try {
    child.end(signal);
    return true;
  } catch (error) {
    console.error('[shell-bg] kill failed:', errorMessage(error));
    return false;
  }
}

/** Also ends what a shell that has exited left running. */
export function destroyBackgroundShell(processId: string): void {
  ignoringFailure(() => bgSessions().get(processId)?.child?.end('SIGKILL'));
  bgSessions().delete(processId);
}

/** For quitting: running one-shot commands, and whatever any command left behind, end with the shells. */
export function destroyAllBackgroundShells(): void {
  killAllProcessGroups();
  bgSessions().clear();
}
