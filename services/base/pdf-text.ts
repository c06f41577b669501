// A small hostile document can take minutes and gigabytes to parse, so each is parsed in a thread of its own.

import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { PdfTextAnswer } from '#bridge';
import { workerPath } from './paths';

const HEAP_LIMIT_MB = 1024;
const TIME_LIMIT_MS = 120_000;

/** The text of every page, in order. */
export async function extractPdfPages(path: string, signal?: AbortSignal): Promise<string[]> {
  const resourceLimits = { maxOldGenerationSizeMb: HEAP_LIMIT_MB };
  const worker = new Worker(workerPath('document'), { workerData: path, resourceLimits, execArgv: [] });
  const timeLimit = AbortSignal.timeout(TIME_LIMIT_MS);
  try {
    const stop = AbortSignal.any(signal ? [signal, timeLimit] : [timeLimit]);
    const [answer] = (await once(worker, 'message', { signal: stop })) as [PdfTextAnswer];
    if ('error' in answer) throw new Error(answer.error);
    return answer.pages;
  } catch (error) {
    throw timeLimit.aborted ? new Error(`not finished after ${TIME_LIMIT_MS / 1000} s`) : error;
  } finally {
    // An error of a thread that was given up must not reach the process.
    void worker.on('error', () => {}).terminate();
  }
}
