import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { constants } from 'node:os';
import type { IPty } from 'node-pty';
import { isDirectorySafe } from '#services/base';
import { forgetMark, markChild } from '../launch/crash-watch';
import type { ProcessEnding, ProcessSpec } from '../launch/launch';
import { ignoringFailure, trackProcessGroup } from '../launch/process-group';
import { findOnPath } from '../sandbox/find-on-path';
import { processGroupsOf } from './jobs';
import { type MasterSide, openMasterSide, type PosixPty } from './master-side';

const FIRST_SIZE = { cols: 80, rows: 24 };
const OUTPUT_INTERVAL_MS = 8;

export interface PtyShell extends MasterSide {
  pid: number;
  /** Signals the shell and its jobs, and kills whoever is left a second later. Throws when that is not permitted. */
  end(signal: NodeJS.Signals): void;
}

interface PtyListener {
  onOutput(text: string): void;
  /** Comes after the last output. */
  onExit(ending: ProcessEnding): void;
}

/** Starts a shell on a pseudo-terminal, or throws. */
export function startPty({ cmd, args, cwd, env }: ProcessSpec, listener: PtyListener): PtyShell {
  // These two would otherwise look like a shell that ran and exited with code 1.
  if (!isDirectorySafe(cwd)) throw new Error(`"${cwd}" is not a directory`);
  if (process.platform !== 'win32' && !existsSync(cmd) && !findOnPath(cmd)) throw new Error(`spawn ${cmd} ENOENT`);

  // Loaded with the first terminal: most runs have none.
  const { spawn }: typeof import('node-pty') = createRequire(import.meta.url)('node-pty');
  const mark = markChild();
  try {
    const pty = spawn(cmd, args, { cwd, env: { ...env, ...mark }, ...FIRST_SIZE });
    return process.platform === 'win32'
      ? windowsShell(pty, paced(listener))
      : posixShell(pty as PosixPty, paced(listener));
  } finally {
    forgetMark(mark);
  }
}

/**
 * Output after a pause, like the echo of a key, passes at once; what follows closely is joined. A flood comes in
 * tiny reads, and with an event for each the page falls seconds behind, so that Ctrl+C seems to do nothing.
 */
function paced({ onOutput, onExit }: PtyListener): PtyListener {
  let waiting = '';
  let timer: NodeJS.Timeout | undefined;

  function handOver(): void {
    const text = waiting;
    waiting = '';
    timer = text ? setTimeout(handOver, OUTPUT_INTERVAL_MS) : undefined;
    if (text) onOutput(text);
  }

  return {
    onOutput(text) {
      waiting += text;
      if (!timer) handOver();
    },
    onExit(ending) {
      handOver();
      onExit(ending);
    },
  };
}

function posixShell(pty: PosixPty, { onOutput, onExit }: PtyListener): PtyShell {
  const shellGroup = trackProcessGroup(pty.pid);

  pty.onExit(({ exitCode, signal }) => {
    shellGroup.leaderExited();
    onExit(signal ? { exitCode: null, signal: signalName(signal) } : { exitCode, signal: null });
  });

  return {
    ...openMasterSide(pty, onOutput),
    pid: pty.pid,
    end(signal) {
      const groups = processGroupsOf(pty);
      // In its first moment the shell has no group yet.
      if (!groups.includes(pty.pid)) pty.kill(signal);
      shellGroup.end(signal);
      // On Linux that has reached the whole session, and so the jobs.
      if (process.platform === 'linux') return;
      for (const group of groups) if (group !== pty.pid) endJob(group, signal);
    },
  };
}

function endJob(group: number, signal: NodeJS.Signals): void {
  const job = trackProcessGroup(group);
  job.leaderExited();
  ignoringFailure(() => job.end(signal));
}

function windowsShell(pty: IPty, { onOutput, onExit }: PtyListener): PtyShell {
  const tree = trackProcessGroup(pty.pid);
  pty.onData(onOutput);
  pty.onExit(({ exitCode }) => {
    tree.leaderExited();
    onExit({ exitCode: exitCode ?? null, signal: null });
  });
  return {
    pid: pty.pid,
    write(data) {
      pty.write(data);
      return true;
    },
    resize(cols, rows) {
      pty.resize(cols, rows);
      return true;
    },
    end: tree.end,
  };
}

function signalName(signal: number): string {
  return Object.entries(constants.signals).find(([, number]) => number === signal)?.[0] ?? String(signal);
}
