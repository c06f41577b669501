import { onTestFinished } from 'vitest';
import { type BackEndOptions, startBackEnd } from './back-end';
import { startProgram } from './program';

/** `startProgram` for a test: what still runs when the test ends is killed. */
export async function launchProgram(options?: BackEndOptions) {
  return killAfterTest(await startProgram(options));
}

/** The same without a browser. */
export async function launchBackEnd(options?: BackEndOptions) {
  return killAfterTest(await startBackEnd(options));
}

export function killAfterTest<Running extends { kill(): Promise<unknown> }>(running: Running): Running {
  onTestFinished(async () => void (await running.kill()));
  return running;
}
