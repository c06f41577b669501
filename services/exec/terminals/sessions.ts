// The user's own shells: they run on the host, outside the sandbox and the workspace guard.

import { type SpawnedTerminal, type TerminalSessionSnapshot, type TerminalSpawnArgs, terminal } from '#bridge';
import { perRun } from '#platform';
import { errorMessage, push } from '#services/base';
import { keepEnd } from '../capture';
import { environmentWith } from '../launch/environment';
import type { ProcessEnding } from '../launch/launch';
import { ignoringFailure } from '../launch/process-group';
import { type PtyShell, startPty } from './pty';
import { shellForKind } from './shell-for-kind';

/** In characters. */
const PTY_BUFFER_CAP = 200_000;
const FINISHED_SESSIONS_KEPT = 20;
/** The system keeps each side of a terminal's size in 16 bits. */
const MAX_CELLS = 32_767;

interface Session extends TerminalSessionSnapshot {
  lastActivity: number;
  /** There until the exit arrives, which for a killed session is after `running` became false. */
  shell?: PtyShell;
}

/** A conversation's id, null for sessions of no conversation, or undefined for every session. */
type Owner = string | null | undefined;

const sessions = perRun(() => new Map<string, Session>());

/** A shell that cannot be started is no failure: its session is finished at once, with the reason as its output. */
export function ptySpawn(id: string, options: Omit<TerminalSpawnArgs, 'id'> = {}): SpawnedTerminal {
  if (sessions().get(id)?.running) throw new Error(`PTY session ${id} already exists`);

  const cwd = options.cwd || process.cwd();
  const shellKind = options.shellKind ?? null;
  const shell = shellForKind(shellKind);
  const session: Session = {
    id,
    cwd,
    conversationId: options.conversationId ?? null,
    shellKind,
    pid: null,
    buffer: '',
    sequence: 0,
    running: true,
    lastActivity: Date.now(),
  };
  sessions().set(id, session);

  try {
    session.shell = startPty(
      { ...shell, cwd, env: environmentWith({ TERM: 'xterm-256color', FORCE_COLOR: '1' }) },
      { onOutput: (chunk) => output(session, chunk), onExit: (ending) => finish(session, ending) },
    );
    session.pid = session.shell.pid;
  } catch (error) {
    output(session, `\r\n[terminal error: ${errorMessage(error)}]\r\n`);
    finish(session, { exitCode: null, signal: null });
  }
  return { cwd, shell: shell.cmd, shellKind };
}

function output(session: Session, chunk: string): void {
  if (!chunk || isReplaced(session)) return;
  session.buffer = keepEnd(session.buffer + chunk, PTY_BUFFER_CAP);
  session.lastActivity = Date.now();
  session.sequence++;
  push(terminal.onData, { id: session.id, chunk, sequence: session.sequence });
}

function finish(session: Session, { exitCode, signal }: ProcessEnding): void {
  if (isReplaced(session)) return;
  session.running = false;
  session.shell = undefined;
  output(session, `\r\n[shell exited${exitCode === null ? '' : ` (code ${exitCode})`}]\r\n`);
  push(terminal.onExit, { id: session.id, code: exitCode, signal });

  const finished = byRecentActivity().filter(({ shell }) => !shell);
  for (const { id } of finished.slice(FINISHED_SESSIONS_KEPT)) sessions().delete(id);
}

export function ptyWrite(id: string, data: string): boolean {
  return withRunningShell(id, (shell) => shell.write(data));
}

export function ptyResize(id: string, cols: number, rows: number): boolean {
  const isSize = [cols, rows].every((cells) => Number.isInteger(cells) && cells > 0 && cells <= MAX_CELLS);
  return isSize && withRunningShell(id, (shell) => shell.resize(cols, rows));
}

/** The session stops running at once; its exit follows. */
export function ptyKill(id: string): boolean {
  return withRunningShell(id, (shell, session) => {
    // Interactive shells ignore SIGTERM.
    shell.end('SIGHUP');
    session.running = false;
    return true;
  });
}

/** For quitting. What earlier shells left behind is ended with the background shells. */
export function ptyKillAll(): void {
  for (const session of sessions().values()) {
    session.running = false;
    ignoringFailure(() => session.shell?.end('SIGKILL'));
  }
}

export function ptyGetBuffer(id: string, owner?: Owner): string | null {
  const session = sessions().get(id);
  return session && belongsTo(session, owner) ? session.buffer : null;
}

/** The ids of running sessions, most recently active first. */
export function ptyListSessions(owner?: Owner): string[] {
  return byRecentActivity()
    .filter((session) => session.running && belongsTo(session, owner))
    .map(({ id }) => id);
}

export function ptySnapshot(id: string): TerminalSessionSnapshot | null {
  const session = sessions().get(id);
  if (!session) return null;
  const { lastActivity, shell, ...snapshot } = session;
  return snapshot;
}

function withRunningShell(id: string, act: (shell: PtyShell, session: Session) => boolean): boolean {
  const session = sessions().get(id);
  try {
    return session?.running && session.shell ? act(session.shell, session) : false;
  } catch {
    return false;
  }
}

function isReplaced(session: Session): boolean {
  return sessions().get(session.id) !== session;
}

function belongsTo(session: Session, owner: Owner): boolean {
  return owner === undefined || session.conversationId === owner;
}

function byRecentActivity(): Session[] {
  return [...sessions().values()].sort((a, b) => b.lastActivity - a.lastActivity);
}
