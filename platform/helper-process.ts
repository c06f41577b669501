import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';

const START_TIMEOUT_MS = 20_000;

export type Helper = Awaited<ReturnType<typeof startHelper>>;

/**
 * Starts a program that does a job on the desktop for us. Its first line of output means that it is ready; the later
 * ones go to `onLine`. Rejects with its error output when it ends sooner. It must end when its input closes, so that
 * it never outlives this process.
 */
export async function startHelper(command: string, args: string[], onLine: (line: string) => void) {
  const child = spawn(command, args, { windowsHide: true });
  const lines = createInterface(child.stdout);
  let errors = '';
  child.stderr.on('data', (text) => {
    errors = `${errors}${text}`.slice(-1000);
  });
  // A helper that has ended takes no more input, and `isRunning` tells of that.
  child.stdin.on('error', () => {});

  const timer = setTimeout(() => child.kill(), START_TIMEOUT_MS);
  await new Promise((resolve, reject) => {
    lines.once('line', () => resolve(lines.on('line', onLine)));
    once(child, 'close').then(() => reject(new Error(errors.trim() || `${command} has ended`)), reject);
  }).finally(() => clearTimeout(timer));

  return {
    write: (line: string) => void child.stdin.write(`${line}\n`),
    isRunning: () => child.stdin.writable,
    stop: () => void child.stdin.end(),
  };
}
