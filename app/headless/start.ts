// A run without windows, which may share the data with the open program. So it takes no lock, registers no
// handlers and recovers no turns: those that are stored as running belong to the other process.

import { installDesktop } from '#platform';
import { createDesktop } from '#platform/desktop';
import { errorCode, errorMessage } from '#services/base';
import { initializeMemoryStore, shutdownMemoryStore } from '#services/conversations';
import { closeDbForGood } from '#services/db';
import { guardProcess } from '../process-guards';
import { fillSlots } from '../slots';
import { parseHeadlessArgs } from './arguments';
import { formatHeadlessResult, type HeadlessResult } from './result';
import { runHeadless } from './run';

/** Does what the command line asks for, prints the result and ends the process. */
export async function startHeadless(argv: string[]): Promise<never> {
  // Standard output holds the result alone. Warnings and errors go to standard error as ever.
  for (const level of ['log', 'info', 'debug'] as const) console[level] = () => {};
  guardProcess();
  const { result, json } = await runHeadlessFromArgv(argv);
  const stream = result.success ? process.stdout : process.stderr;
  const isPrinted = await print(stream, `${formatHeadlessResult(result, json)}\n`);
  try {
    shutdownMemoryStore();
    closeDbForGood();
  } finally {
    process.exit(result.success && isPrinted ? 0 : 1);
  }
}

async function runHeadlessFromArgv(argv: string[]): Promise<{ result: HeadlessResult; json: boolean }> {
  try {
    const options = parseHeadlessArgs(argv);
    await startBackEnd();
    return { result: await runHeadless(options), json: options.json };
  } catch (error) {
    return { result: { success: false, error: errorMessage(error) }, json: argv.includes('--json') };
  }
}

/** The providers read their addresses and keys through the desktop. */
async function startBackEnd(): Promise<void> {
  const layer = createDesktop();
  installDesktop(layer);
  await layer.app.start({ interactive: false });
  fillSlots();
  initializeMemoryStore();
}

/** Resolves when the text has left the process. A reader that closed the pipe has had all it wanted. */
function print(stream: NodeJS.WriteStream, text: string): Promise<boolean> {
  stream.on('error', () => {});
  return new Promise((resolve) => {
    stream.write(text, (error) => {
      const hasFailed = error && errorCode(error) !== 'EPIPE';
      if (hasFailed) console.error('Error: the result cannot be printed:', error.message);
      resolve(!hasFailed);
    });
  });
}
