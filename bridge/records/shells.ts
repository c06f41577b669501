export type ShellSelector = 'auto' | 'bash' | 'powershell';
export type OutputStream = 'stdout' | 'stderr';

/** What one-shot commands and background shells are both started with. */
export interface ShellStartArgs {
  /** Handed to the shell verbatim, as one argument. */
  command: string;
  /** Inside the workspace; a relative one is resolved against its root. */
  cwd?: string;
  /** Laid over the back end's own environment. */
  env?: Record<string, string>;
  shell?: ShellSelector;
  dangerously_disable_sandbox?: boolean;
}

export interface BackgroundShellArgs extends ShellStartArgs {
  /** Lines are published unless this is false. */
  emitLines?: boolean;
}

export interface BackgroundShell {
  /** Called `processId` everywhere else. */
  id: string;
  command: string;
  cwd: string;
  pid: number | null;
  startedAt: number;
  status: 'running' | 'exited' | 'failed';
  exitCode: number | null;
  signal: string | null;
  stdout: string;
  /** For a failed start, the reason. */
  stderr: string;
  /** Characters read from both streams, those beyond the caps included. */
  bytesWritten: number;
}

export interface BgLineEvent {
  processId: string;
  stream: OutputStream;
  line: string;
  at: number;
}

export interface BgExitEvent {
  processId: string;
  exitCode: number | null;
  signal: string | null;
  durationMs: number;
}

export interface MonitorOptions {
  processId: string;
  /** The source of a regular expression; the monitor finishes at the first line that holds a match. */
  untilPattern?: string;
}

export interface MonitorHandle {
  /** Called `streamId` on the channels and events. */
  id: string;
  processId: string;
  untilPattern: string | null;
  status: 'active' | 'matched' | 'exited' | 'stopped';
  matchedLine: string | null;
  startedAt: number;
  finishedAt: number | null;
  bytesWritten: number;
  /** The lines taken in so far, which is also the `seq` of the latest. */
  lineCount: number;
}

export interface MonitorLineEntry {
  seq: number;
  stream: OutputStream;
  line: string;
  at: number;
}

export interface MonitorReadResult {
  handle: MonitorHandle;
  lines: MonitorLineEntry[];
  /** Where the next read goes on. */
  cursor: number;
}

export interface MonitorEvent {
  streamId: string;
  processId: string;
}

export interface MonitorLineEvent extends MonitorEvent {
  entry: MonitorLineEntry;
}

export interface MonitorMatchedEvent extends MonitorLineEvent {
  matchedLine: string;
}

export type MonitorExitEvent = MonitorEvent & BgExitEvent;

/**
 * Asks the starter for a process. Each of its streams is a connection that begins with the order's id, which nobody
 * else knows, and the stream's number.
 */
export interface StartOrder {
  id: string;
  cmd: string;
  args: string[];
  cwd: string;
  env: Record<string, string | undefined>;
  hasInput: boolean;
}

/** The starter takes orders from now on; a start, without `pid` if it has failed; an end. */
export type StartReport =
  | 'ready'
  | { id: string; pid?: number }
  | { id: string; ending: { exitCode: number | null; signal: string | null; error?: string } };
