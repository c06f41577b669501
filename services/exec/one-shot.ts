/*
 * Runs a shell command and waits for its own end, the time limit or a stop. `startShell` gets a
 * callback that fills the shared `output` while the command runs, and `awaitEnding` then settles
 * how it ended. A conversation's folder is read before the start and updated only after a success.
 */
import { clampInteger, ownLoopPass } from '#services/base';
import { appendCapped } from './capture';
import type { LaunchedProcess } from './launch/launch';
import { ignoringFailure } from './launch/process-group';
import { startShell } from './launch/start-shell';
import { followCd, sessionCwd } from './session-cwd';
import { OUTPUT_CAPS, type ShellCommandArgs, type ShellResult } from './shell-result';

export const SHELL_DEFAULT_TIMEOUT_MS = 120_000;
export const SHELL_MAX_TIMEOUT_MS = 600_000;
const STOPPED = 'the command was stopped';

/** Runs one command to its end. It never rejects: every problem is a result with `error`. */
export async function executeShellCommand(
  args: ShellCommandArgs,
  workspaceRoot: string,
  conversationId?: string,
  abort?: AbortSignal,
): Promise<ShellResult> {
  const startedAt = performance.now();
  const elapsedMs = () => Math.round(performance.now() - startedAt);
  const output = { stdout: '', stderr: '', stdoutTruncated: false, stderrTruncated: false };
  const neverRan = { ...output, exitCode: null, signal: null, timedOut: false, durationMs: 0 };
  // What the sandbox is to show is looked up in one stretch, and several commands may come at once.
  await ownLoopPass();
  // This stands after the wait, so that a stop during it still prevents the start.
  if (abort?.aborted) return { ...neverRan, command: args.command, cwd: workspaceRoot, error: STOPPED };

  const cwd = args.cwd ?? (conversationId ? sessionCwd(conversationId, workspaceRoot) : undefined);
  const start = await startShell({ ...args, cwd }, workspaceRoot, (stream, chunk) => {
    const { text, truncated } = appendCapped(output[stream], chunk, OUTPUT_CAPS[stream]);
    output[stream] = text;
    // Once set, the flag stays set, whatever later chunks report.
    output[`${stream}Truncated`] ||= truncated;
  });
  // A start that failed before a sandbox tier was known counts as 0 ms.
  if ('error' in start) return { ...neverRan, ...start, durationMs: start.sandboxTier ? elapsedMs() : 0 };

  const { child, ...facts } = start;
  const limitMs = clampInteger(args.timeout_ms, SHELL_DEFAULT_TIMEOUT_MS, 0, SHELL_MAX_TIMEOUT_MS);
  const ending = await awaitEnding(child, limitMs, abort);
  // The texts are copied here, so what a process left behind prints later changes `output` but not
  // this result.
  const result = { ...facts, ...ending, ...output, durationMs: elapsedMs() };
  if (conversationId && hasSucceeded(result)) followCd(conversationId, result, workspaceRoot);
  return result;
}

export function hasSucceeded({ exitCode, timedOut, error }: ShellResult): boolean {
  return exitCode === 0 && !timedOut && !error;
}

async function awaitEnding(child: LaunchedProcess, limitMs: number, abort?: AbortSignal) {
  const cutShort: Pick<ShellResult, 'timedOut' | 'error'> = { timedOut: false };
  const endWith = (cause: Partial<typeof cutShort>) => () => {
    // A cause that arrives after the exit must not mark a finished command as stopped or timed
    // out.
    if (!child.running) return;
    Object.assign(cutShort, cause);
    ignoringFailure(child.end);
  };
  // A command may answer the signal with exit code 0; the error keeps that from passing for success.
  const stop = endWith({ error: STOPPED });
  const timer = setTimeout(endWith({ timedOut: true }), limitMs);
  abort?.addEventListener('abort', stop);
  // The signal may have fired while the shell was starting. Its event comes only once, so the new
  // listener would miss it.
  if (abort?.aborted) stop();

  const ending = await child.finished;
  clearTimeout(timer);
  abort?.removeEventListener('abort', stop);
  return { ...cutShort, ...ending };
}
