/** The shells of Windows. On every other host each kind starts the user's own shell. */
export type ShellKind = 'powershell' | 'cmd' | 'git-bash' | 'wsl';

export interface TerminalSpawnArgs {
  /** Chosen by the interface. */
  id: string;
  /** The owner. Its workspace is the shell's directory, whatever `cwd` says. */
  conversationId?: string | null;
  cwd?: string;
  shellKind?: ShellKind;
}

export interface SpawnedTerminal {
  cwd: string;
  /** The executable. */
  shell: string;
  shellKind: ShellKind | null;
}

export interface TerminalSessionSnapshot {
  id: string;
  cwd: string;
  conversationId: string | null;
  shellKind: ShellKind | null;
  pid: number | null;
  /** The most recent output, escape sequences included. */
  buffer: string;
  /** The number of the last chunk in `buffer`; whoever attaches drops the chunks up to it. */
  sequence: number;
  running: boolean;
}

export interface TerminalDataEvent {
  id: string;
  chunk: string;
  sequence: number;
}

export interface TerminalExitEvent {
  id: string;
  code: number | null;
  signal: string | null;
}
