import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { fetchWithTimeout, isWebUrl, readCappedBody } from '../net/guard';
import { extractTitle, stripHtmlToText } from './html-text';

const MAX_PAGE_BYTES = 1_000_000;
const PAGE_CACHE_CAP = 10;
const HEADERS = {
  'User-Agent': 'Oskavel/1.0 (+web_open)',
  Accept: 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8',
};

export interface Page {
  title: string;
  text: string;
}

/** By the address exactly as it was given, the least recently used first. All tasks share it. */
const pageCache = perRun(() => new Map<string, Page>());

/** Always fetches anew, and keeps the page for `cachedPage`. */
export async function openPage(url: string, signal?: AbortSignal): Promise<Page> {
  const parsed = URL.parse(url);
  if (!parsed) throw new Error(`invalid URL — ${url}`);
  if (!isWebUrl(parsed)) throw new Error(`only http/https URLs are supported (got ${parsed.protocol})`);
  const html = await fetchPageBytes(url, signal).catch((error) => {
    throw new Error(`web_open failed — ${errorMessage(error)}`);
  });
  return remember(url, { title: extractTitle(html, url), text: stripHtmlToText(html) });
}

export function cachedPage(url: string): Page | undefined {
  const page = pageCache().get(url);
  return page && remember(url, page);
}

function remember(url: string, page: Page): Page {
  const cache = pageCache();
  cache.delete(url);
  cache.set(url, page);
  for (const oldest of [...cache.keys()].slice(0, -PAGE_CACHE_CAP)) cache.delete(oldest);
  return page;
}

function fetchPageBytes(url: string, signal?: AbortSignal): Promise<string> {
  return fetchWithTimeout(url, { headers: HEADERS, signal }, async (response) => {
    if (!response.ok) throw new Error(`HTTP ${response.status} ${response.statusText}`);
    return readCappedBody(response, MAX_PAGE_BYTES);
  });
}
