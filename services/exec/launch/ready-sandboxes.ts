// Making a sandbox takes longer than most commands do. So while commands follow each other, the sandboxes of the next
// ones are made ahead, and in each a shell waits for its command.

import { statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { ConfinedSpec } from './confine';
import { followProcess, type LaunchedProcess, launch, type OnOutput } from './launch';
import { startElsewhere } from './starter';

/** Of all kinds together. */
const MAX_READY = 8;
/** After a longer wait between two commands, nobody notices how long a sandbox takes. */
const KEEP_MS = 10_000;
/** The waiting shell reads a character at a time. */
const MAX_COMMAND_LENGTH = 10_000;
/** Being privileged, it runs no file that a variable names, and it hands every variable on as it came. */
const WAITING_SHELL = [
  ...['/bin/bash', '-p', '-c'],
  'IFS= read -r -d "" command && exec "$@" "$command" < /dev/null',
  'bash',
];

interface ReadySandbox {
  /** Tells all that the sandbox was made from. */
  key: string;
  /** Missing while it is being made. */
  shell?: LaunchedProcess;
  onOutput: OnOutput;
}

const sandboxes = new Set<ReadySandbox>();

/** Launches a shell whose last argument is its command, in a sandbox that is ready or in a new one. */
export async function launchShell(spec: ConfinedSpec, onOutput: OnOutput): Promise<LaunchedProcess> {
  const command = spec.args.at(-1) ?? '';
  // The waiting shell would run what stands before a null character. A process that is started with one is refused.
  const canBeRead = command.length <= MAX_COMMAND_LENGTH && !command.includes('\0');
  if (spec.sandboxTier !== 'linux-bwrap' || !canBeRead) return launch(spec, onOutput);

  const shell = { ...spec, args: spec.args.slice(0, -1) };
  const key = JSON.stringify([shell, shell.args.map(identityOf)]);
  const readyShell = runInReady(key, command, onOutput);
  const child = readyShell ?? (await launch(spec, onOutput));
  // A command that finds none ready shows that one more is needed.
  void child.finished.then(() => prepare(key, shell, readyShell ? 1 : 2));
  return child;
}

/** A path may lead to another folder by the time the sandbox is used. */
function identityOf(arg: string): number | undefined {
  return isAbsolute(arg) ? statSync(arg, { throwIfNoEntry: false })?.ino : undefined;
}

function runInReady(key: string, command: string, onOutput: OnOutput): LaunchedProcess | undefined {
  const sandbox = [...sandboxes].find((sandbox) => sandbox.key === key && sandbox.shell?.running);
  if (!sandbox) return undefined;
  sandboxes.delete(sandbox);
  sandbox.onOutput = onOutput;
  sandbox.shell?.input?.end(`${command}\0`);
  return sandbox.shell;
}

function prepare(key: string, spec: ConfinedSpec, count: number): void {
  const args = spec.args.toSpliced(spec.args.indexOf('--') + 1, 0, ...WAITING_SHELL);
  for (let made = 0; made < count && sandboxes.size < MAX_READY; made++) {
    void makeSandbox(key, { ...spec, args, hasInput: true });
  }
}

async function makeSandbox(key: string, spec: ConfinedSpec): Promise<void> {
  const sandbox: ReadySandbox = { key, onOutput: () => {} };
  sandboxes.add(sandbox);
  const process = await startElsewhere(spec).catch(() => undefined);
  if (process) {
    const shell = followProcess(process, (stream, text) => sandbox.onOutput(stream, text));
    sandbox.shell = shell;
    // The end of its input ends the shell.
    setTimeout(() => sandboxes.delete(sandbox) && shell.input?.end(), KEEP_MS).unref();
    await shell.finished;
  }
  sandboxes.delete(sandbox);
}
