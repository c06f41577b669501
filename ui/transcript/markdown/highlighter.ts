import { cutText } from '#bridge';
import type { ColouredSpan, HighlightJob } from './highlighter.worker';

interface Highlighted extends HighlightJob {
  spans: ColouredSpan[];
}

/** The rest of a longer block stays plain, because drawing its spans would stall the page. */
const MAX_COLOURED_LENGTH = 60_000;
const MAX_CACHED_BLOCKS = 200;

let highlighter: Worker | undefined;
/** Newest first. */
let cache: Highlighted[] = [];

/** If the worker cannot be loaded it never answers, and all code stays plain. */
function getHighlighter(): Worker {
  highlighter ??= new Worker(new URL('./highlighter.worker.ts', import.meta.url), { type: 'module' });
  return highlighter;
}

/** Whether the result is for this code, or for what it was before it grew. */
export function fits(result: Highlighted, { code, language }: HighlightJob): boolean {
  return result.language === language && code.startsWith(result.code);
}

/** The best colours that are at hand without waiting. With them, a finished answer takes over without a flicker. */
export function cachedHighlight(job: HighlightJob): Highlighted | undefined {
  return cache.filter((result) => fits(result, job)).sort((a, b) => b.code.length - a.code.length)[0];
}

export async function highlight(job: HighlightJob): Promise<Highlighted> {
  const earlier = cachedHighlight(job);
  if (earlier?.code === job.code) return earlier;

  const { port1: answers, port2: reply } = new MessageChannel();
  getHighlighter().postMessage({ ...job, code: cutText(job.code, MAX_COLOURED_LENGTH) }, [reply]);
  const spans = await new Promise<ColouredSpan[]>((resolve) => {
    answers.onmessage = ({ data }) => resolve(data);
  });
  answers.close();

  // Growing code takes the place of its earlier self, or it would push all other blocks out.
  const result = { ...job, spans };
  cache = [result, ...cache.filter((other) => other !== earlier)].slice(0, MAX_CACHED_BLOCKS);
  return result;
}
