// A small hostile document can take minutes and gigabytes to parse, so each is parsed in a thread of its own.

import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { ParseAnswer, ParseInput, ParseKind, ParseOutput } from '#bridge';
import { workerPath } from './paths';
import { withinLimit } from './until-aborted';

const HEAP_LIMIT_MB = 1024;
const TIME_LIMITS_S: Record<ParseKind, number> = { pdf: 120, docx: 120, page: 10 };

/** Fails with the parser's message, or when memory or time runs out. The signal ends the thread at once. */
export async function parseInWorker<Kind extends ParseKind>(
  kind: Kind,
  input: ParseInput<Kind>,
  signal?: AbortSignal,
): Promise<ParseOutput<Kind>> {
  signal?.throwIfAborted();
  const resourceLimits = { maxOldGenerationSizeMb: HEAP_LIMIT_MB };
  const worker = new Worker(workerPath('document'), { workerData: { kind, input }, resourceLimits, execArgv: [] });
  const seconds = TIME_LIMITS_S[kind];
  try {
    const answered = () => once(worker, 'message') as Promise<[ParseAnswer<Kind>]>;
    const [answer] = await withinLimit(seconds * 1000, signal, answered, `not finished after ${seconds} s`);
    if ('error' in answer) throw new Error(answer.error);
    return answer.output;
  } finally {
    // An error of a thread that was given up must not reach the process.
    void worker.on('error', () => {}).terminate();
  }
}
