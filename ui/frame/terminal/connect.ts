// Joins a terminal widget to a shell. The shell's kept output and its chunks are numbered by one count, so that what
// it prints while the widget attaches is shown exactly once.

import type { Terminal } from '@xterm/xterm';
import type { Off, TerminalDataEvent, TerminalSessionSnapshot } from '#bridge';
import { request } from '#ui/state';
import { attachSession, type ShellAddress } from './attach';
import { pacedWriter } from './paced-writer';

export interface ShellState {
  status: 'Starting' | 'Running' | 'Exited' | 'Unavailable';
  cwd?: string;
  error?: string;
}

const ESCAPE = '\x1b';

/** The answered function lets go of the shell, which runs on. */
export function connectShell(
  widget: Terminal,
  shell: ShellAddress,
  restart: boolean,
  onChange: (change: Partial<ShellState>) => void,
): Off {
  const { id } = shell;
  const { terminal } = window.api;
  const write = pacedWriter(widget);
  // While attaching, output and input are held back. "ended" is final: `begin` and the callback of
  // the replay both check the phase, so neither can revive a connection that was let go.
  let phase: 'attaching' | 'replaying' | 'live' | 'ended' = 'attaching';
  let lastSequence = -1;
  let isNewShell = false;
  let exitSeen = false;
  let earlyOutput: TerminalDataEvent[] = [];
  let earlyInput = '';

  // If the snapshot stands at sequence 7 and the chunks 6, 7 and 8 came in early, 6 and 7 are
  // already in its buffer and only 8 is written.
  function show(output: TerminalDataEvent): void {
    if (output.id !== id) return;
    if (phase === 'attaching') return void earlyOutput.push(output);
    if (output.sequence <= lastSequence) return;
    lastSequence = output.sequence;
    write(output.chunk);
  }

  async function send(data: string): Promise<void> {
    if (phase === 'attaching') {
      earlyInput += data;
      return;
    }
    // Kept output holds what programs once asked the terminal. A second answer would be typed at the prompt.
    if (phase === 'replaying' && data.startsWith(ESCAPE)) return;
    const { success } = await request(terminal.write({ id, data }));
    if (!success && phase !== 'ended') onChange({ error: 'The shell is not running. Restart it to continue.' });
  }

  function sendSize(): void {
    if (phase !== 'attaching') void request(terminal.resize({ id, cols: widget.cols, rows: widget.rows }));
  }

  // The old shell had the same id, so its late output and its exit would pass for the new one's.
  // Early input is kept and goes to the new shell.
  function forgetOldShell(): void {
    isNewShell = true;
    exitSeen = false;
    earlyOutput = [];
  }

  function begin({ conversationId, buffer, sequence, cwd, running }: TerminalSessionSnapshot): void {
    if (phase === 'ended') return;
    if (conversationId !== shell.owner) throw new Error('Terminal ownership does not match this task.');
    // Must come before the next two calls, which hold back while attaching. Early input is sent
    // before the replay phase, where anything that starts with an escape, such as an arrow key,
    // would be dropped.
    phase = 'live';
    sendSize();
    if (earlyInput) void send(earlyInput);

    // A new shell's programs may still be waiting for an answer from the terminal, so its buffer
    // is written in the live phase.
    if (!isNewShell) phase = 'replaying';
    widget.write(buffer, () => {
      if (phase === 'replaying') phase = 'live';
    });
    // Must be set before the early chunks are shown, or those already in the buffer would appear
    // twice.
    lastSequence = sequence;
    for (const output of earlyOutput.splice(0)) show(output);
    // The shell may have exited after the snapshot was taken, so an exit seen meanwhile outweighs
    // `running`.
    onChange({ cwd, status: running && !exitSeen ? 'Running' : 'Exited' });
  }

  const disposers = [
    terminal.onData(show),
    terminal.onExit((exit) => {
      if (exit.id !== id) return;
      exitSeen = true;
      if (phase !== 'attaching') onChange({ status: 'Exited' });
    }),
  ];
  const widgetListeners = [widget.onData(send), widget.onResize(sendSize)];

  function disconnect(): void {
    phase = 'ended';
    for (const dispose of disposers) dispose();
    for (const listener of widgetListeners) listener.dispose();
  }

  // An error thrown in `begin` ends here too. After a disconnect it stays silent, as the panel has
  // moved on.
  attachSession(shell, restart, forgetOldShell)
    .then(begin)
    .catch((error: unknown) => {
      if (phase !== 'ended') onChange({ status: 'Unavailable', error: String(error) });
      disconnect();
    });
  return disconnect;
}
