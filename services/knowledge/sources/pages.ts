// The sources of the pool are fetched through the guard, and parsed in worker threads, since any may be hostile.

import { errorMessage, parseInWorker } from '#services/base';
import { fetchWithTimeout, readCappedBytes } from '#services/web';
import type { CuratedSource } from './collect';
import { runPool } from './pool';

const MAX_FETCH_BYTES = 1_000_000;
const PAGES_AT_ONCE = 6;
const HTML_TYPE = /text\/html|application\/xhtml/i;

export interface ExtractedPage {
  /** The number of its source. */
  n: number;
  url: string;
  status: 'ok' | 'failed' | 'aborted';
  title: string;
  byline?: string;
  /** In the page's own words. */
  publishedAt?: string;
  /** Empty unless the status is "ok". */
  fullText: string;
  fetchedAt: number;
  error?: string;
}

type Source = Pick<CuratedSource, 'n' | 'url' | 'title'>;

/** A page that cannot be read is a record that says why. Pages not begun when the signal fires are left out. */
export function extractAll(sources: Source[], signal: AbortSignal): Promise<ExtractedPage[]> {
  return runPool(sources, (source) => extractPage(source, signal), PAGES_AT_ONCE, signal);
}

async function extractPage({ n, url, title }: Source, signal: AbortSignal): Promise<ExtractedPage> {
  try {
    const html = await fetchWithTimeout(url, { signal }, readHtml);
    const { text, ...meta } = await parseInWorker('page', html, signal).catch((error) => {
      throw new Error(`parse error: ${errorMessage(error)}`);
    });
    if (!text) throw new Error('no extractable text after pruning');
    return { n, url, status: 'ok', ...meta, title: meta.title || title || url, fullText: text, fetchedAt: Date.now() };
  } catch (error) {
    const status = signal.aborted ? 'aborted' : 'failed';
    return { n, url, status, title, fullText: '', fetchedAt: Date.now(), error: errorMessage(error) };
  }
}

async function readHtml(response: Response) {
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  const contentType = response.headers.get('content-type') ?? '';
  if (contentType && !HTML_TYPE.test(contentType)) throw new Error(`unsupported content-type ${contentType}`);
  return { bytes: await readCappedBytes(response, MAX_FETCH_BYTES), contentType };
}
