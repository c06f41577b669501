import { errorMessage, isDirectorySafe } from '#services/base';
import { environmentWith, findOnPath, launch, type ProcessSpec } from '#services/exec';

interface GitRunResult {
  stdout: string;
  stderr: string;
  /** -1 when git could not be started, was ended by a signal or wrote too much. */
  code: number;
}

/** Half of what a string can hold. */
const MAX_STREAM_BYTES = 256 * 1024 * 1024;

const GIT_ENVIRONMENT = {
  GIT_TERMINAL_PROMPT: '0',
  // A status poll would otherwise lock the index, and a task's own `git add` would fail.
  GIT_OPTIONAL_LOCKS: '0',
  // Callers recognise some failures by their wording.
  LANGUAGE: 'en',
};

/**
 * This setting names a program that even `git status` runs. A sandboxed command can write it, and git runs outside
 * the sandbox here. The value is empty because git before 2.35 would take "false" for a program too.
 */
const WITHOUT_FSMONITOR = ['-c', 'core.fsmonitor='];

/**
 * Runs git without a shell or a terminal, with `variables` laid over the back end's environment.
 * Every failure is in the result, save an argument that is not a text.
 */
export async function runGit(args: string[], cwd?: string, variables?: Record<string, string>): Promise<GitRunResult> {
  if (args.some((arg) => typeof arg !== 'string')) throw new TypeError('git arguments must be strings');
  return spawnCapture('git', [...WITHOUT_FSMONITOR, ...args], cwd, { ...GIT_ENVIRONMENT, ...variables });
}

/** Runs a program of the PATH to its end. Never throws. */
export async function spawnCapture(
  program: string,
  args: string[],
  cwd = process.cwd(),
  variables?: Record<string, string>,
): Promise<GitRunResult> {
  try {
    return await collect(processSpec(program, args, cwd, variables));
  } catch (error) {
    return failure(errorMessage(error));
  }
}

/** For output of any size: hands it over as it comes, and answers whether git succeeded. The signal ends git. */
export async function streamGit(
  args: string[],
  cwd: string,
  onText: (text: string) => void,
  signal?: AbortSignal,
  variables?: Record<string, string>,
): Promise<boolean> {
  try {
    signal?.throwIfAborted();
    const spec = processSpec('git', [...WITHOUT_FSMONITOR, ...args], cwd, { ...GIT_ENVIRONMENT, ...variables });
    const child = await launch(spec, (stream, text) => stream === 'stdout' && onText(text));
    const stop = () => child.end();
    signal?.addEventListener('abort', stop);
    if (signal?.aborted) stop();
    const { exitCode } = await child.finished;
    signal?.removeEventListener('abort', stop);
    return exitCode === 0;
  } catch {
    return false;
  }
}

/** The output of a command that must succeed. Otherwise throws git's message, or `fallback` when there is none. */
export async function gitOutput(args: string[], cwd: string, fallback: string): Promise<string> {
  const { stdout, stderr, code } = await runGit(args, cwd);
  if (code !== 0) throw new Error(stderr.trim() || fallback);
  return stdout;
}

function processSpec(program: string, args: string[], cwd: string, variables?: Record<string, string>): ProcessSpec {
  // Given the bare name, Windows would prefer a program of that name in the opened folder.
  const cmd = findOnPath(program);
  if (!cmd) throw new Error(`${program} was not found on PATH`);
  // The system reports a missing folder as if the program were missing.
  if (!isDirectorySafe(cwd)) throw new Error(`The folder does not exist: ${cwd}`);
  return { cmd, args, cwd, env: environmentWith(variables) };
}

async function collect(spec: ProcessSpec): Promise<GitRunResult> {
  const output = { stdout: '', stderr: '' };
  const bytes = { stdout: 0, stderr: 0 };
  let tooLarge = false;
  const child = await launch(spec, (stream, text) => {
    if (tooLarge) return;
    bytes[stream] += Buffer.byteLength(text);
    tooLarge = bytes[stream] > MAX_STREAM_BYTES;
    if (tooLarge) child.end();
    else output[stream] += text;
  });
  const { exitCode, error = '' } = await child.finished;
  if (tooLarge) return failure('git output too large');
  return { stdout: output.stdout, stderr: output.stderr + error, code: exitCode ?? -1 };
}

function failure(stderr: string): GitRunResult {
  return { stdout: '', stderr, code: -1 };
}
