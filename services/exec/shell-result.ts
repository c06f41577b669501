import type { ShellStartArgs } from '#bridge';

/** Characters of each stream that are kept: the first ones. */
export const STDOUT_CAP = 30_000;
export const STDERR_CAP = 30_000;
export const OUTPUT_CAPS = { stdout: STDOUT_CAP, stderr: STDERR_CAP };

/** "bypassed" is a command whose caller asked for no sandbox; "none" one for which the host has none. */
export type SandboxTier = 'darwin-sbx' | 'linux-bwrap' | 'none' | 'bypassed';

export interface ShellCommandArgs extends ShellStartArgs {
  timeout_ms?: number;
  /** The output reaches the model unfiltered. */
  bypass_snip?: boolean;
}

export interface ShellResult {
  command: string;
  cwd: string;
  /** Null when a signal ended the process, or when it never ran. */
  exitCode: number | null;
  signal: string | null;
  stdout: string;
  stderr: string;
  stdoutTruncated: boolean;
  stderrTruncated: boolean;
  durationMs: number;
  timedOut: boolean;
  /** A refusal or a failure to launch; absent after a normal run. */
  error?: string;
  /** Absent for refusals made before a shell is chosen. */
  sandboxTier?: SandboxTier;
  sandboxNote?: string;
}

type Output = Pick<ShellResult, 'stdout' | 'stderr' | 'stdoutTruncated' | 'stderrTruncated'>;

export function formatShellResultForModel(result: ShellResult): string {
  const { error, exitCode, signal, timedOut, sandboxTier, sandboxNote } = result;
  if (error && exitCode === null && !result.stdout && !result.stderr && !timedOut) return `Shell error: ${error}`;

  const ending = `${exitCode ?? '(none)'}${signal ? ` (signal ${signal})` : ''}`;
  const lines = [`Exit: ${ending} · Duration: ${result.durationMs}ms${timedOut ? ' · TIMED OUT' : ''}`];
  lines.push(`cwd: ${result.cwd}`);
  if (sandboxTier) lines.push(`Sandbox: ${sandboxTier}${sandboxNote ? ` — ${sandboxNote}` : ''}`);
  lines.push(formatOutput(result));
  if (error) lines.push(`Error: ${error}`);
  return lines.join('\n');
}

export function formatOutput(output: Output): string {
  const lines = ['--- stdout ---', output.stdout || '(empty)'];
  if (output.stdoutTruncated) lines.push(`[stdout truncated at ${STDOUT_CAP} chars]`);
  lines.push('--- stderr ---', output.stderr || '(empty)');
  if (output.stderrTruncated) lines.push(`[stderr truncated at ${STDERR_CAP} chars]`);
  return lines.join('\n');
}
