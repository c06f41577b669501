import { encodeQuery } from '../net/hosted';
import { characterOf, findElement, replaceTags } from '../pages/html-text';
import { askService, boundedCount, httpFailure, type WebSearchAdapter, type WebSearchResult } from './adapter';

const DOMAIN = 'duckduckgo.com';
const HEADERS = {
  'Content-Type': 'application/x-www-form-urlencoded',
  Accept: 'text/html,application/xhtml+xml',
  // A desktop browser is given plain markup, and not a page that scripts fill.
  'User-Agent':
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0 Safari/537.36',
};

const RESULT_ANCHOR = /<a\s[^<>]*?\bclass="[^"<>]*\bresult__a\b[^"<>]*"[^<>]*?\bhref="([^"]+)"/gi;
const SNIPPET = /<(?:a|div|span)\s[^<>]*?\bclass="[^"]*\bresult__snippet\b[^"]*"[^>]*>(.*?)<\/(?:a|div|span)>/is;
/** How far behind its anchor a snippet is looked for. */
const SNIPPET_REACH_CHARS = 1200;

/** Replaced in this order, so that an entity which was escaped twice is decoded too. */
const ENTITIES = Object.entries({
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#39;': "'",
  '&nbsp;': ' ',
  '&#x27;': "'",
  '&#x2F;': '/',
});

export const duckDuckGoAdapter: WebSearchAdapter = {
  id: 'duckduckgo',
  label: 'DuckDuckGo',
  async search(query, { count = 10, freshness, signal } = {}) {
    const request = { method: 'POST', headers: HEADERS, body: encodeQuery({ q: query, df: freshness?.[0] }), signal };
    const { status, text } = await askService('DuckDuckGo', `https://html.${DOMAIN}/html/`, request);
    // This is how the service refuses automated use.
    if (status === 202) throw httpFailure('DuckDuckGo', 429, 'challenge page');
    return parseDuckDuckGoHtml(text, boundedCount(count, 30));
  },
};

function parseDuckDuckGoHtml(html: string, count: number): WebSearchResult[] {
  const hits: WebSearchResult[] = [];
  for (const { 1: href = '', index } of html.matchAll(RESULT_ANCHOR)) {
    const anchor = findElement(html, 'a', index);
    if (!anchor || hits.length === count) break;
    const title = plainText(anchor.content);
    const snippet = SNIPPET.exec(html.slice(anchor.end, anchor.end + SNIPPET_REACH_CHARS))?.[1] ?? '';
    if (title) hits.push({ title, url: unwrapDdgRedirect(decodeEntities(href)), snippet: plainText(snippet) });
  }
  return hits;
}

/** Result links lead through the service's own redirect, which names the target in its query. */
function unwrapDdgRedirect(link: string): string {
  const absolute = link.replace(/^\/\//, 'https://').replace(/^\/l\//, `https://${DOMAIN}/l/`);
  const url = URL.parse(absolute);
  if (!url) return link;
  const isRedirect = url.hostname.endsWith(DOMAIN) && url.pathname === '/l/';
  return (isRedirect && url.searchParams.get('uddg')) || absolute;
}

function plainText(html: string): string {
  return decodeEntities(replaceTags(html, '')).trim();
}

function decodeEntities(html: string): string {
  const named = ENTITIES.reduce((text, [entity, character]) => text.replaceAll(entity, character), html);
  return named.replace(/&#(\d+);/g, (_, code) => characterOf(Number(code)));
}
