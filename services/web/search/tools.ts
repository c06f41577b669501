/*
 * Offers page search and image search as two tools, both running on whichever search adapter is
 * configured. Each handler checks the query, looks up the adapter, passes it a bounded count and
 * the caller's signal, and turns the hits into one numbered text. A missing query, a missing
 * provider and a failed search come back as text too, so the caller reads them the way it reads a
 * result.
 */
import { errorMessage, nativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import { boundedCount, FRESHNESS, type Freshness, type WebSearchResult } from './adapter';
import { getWebSearchAdapter, NO_SEARCH_PROVIDER } from './choose';

const NO_PROVIDER_MSG = `Error: ${NO_SEARCH_PROVIDER} Use Settings → Web Tools.`;
const COUNT = { type: 'number', description: 'Number of results to return (default 5, max 10).' };

export const webSearchTool = nativeTool<{ query: string; count?: number; freshness?: Freshness }>(
  {
    name: 'web_search',
    title: 'Web search',
    description:
      'Search the web using the configured provider (Brave, Tavily, SerpAPI, or SearXNG). Returns a numbered list of title + URL + snippet, optionally filtered by freshness (day/week/month/year).',
    inputSchema: objectSchema(
      {
        query: { type: 'string', description: 'Search query.' },
        count: COUNT,
        freshness: { type: 'string', enum: FRESHNESS, description: 'Optional time-window filter for recency.' },
      },
      ['query'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
    parallelizable: true,
  },
  async ({ query, count, freshness }, { signal }) => {
    if (!query) return 'Error: web_search requires a `query` string.';
    const adapter = getWebSearchAdapter();
    if (!adapter) return NO_PROVIDER_MSG;
    try {
      // Awaited inside the try, so that a rejected search reaches the catch and becomes text.
      const hits = await adapter.search(query, { count: boundedCount(count), freshness, signal });
      // No hits make an empty list text, which is falsy, so the answer then names the provider and
      // the query instead.
      return numbered(hits, linesOf) || `No results from ${adapter.label} for: ${query}`;
    } catch (error) {
      return `Error: ${adapter.label} search failed — ${errorMessage(error)}`;
    }
  },
);

export const imageSearchTool = nativeTool<{ query: string; count?: number }>(
  {
    name: 'image_search',
    title: 'Image search',
    description:
      'Search for images using the configured web search provider. Returns a numbered list of title + thumbnail URL + source page URL.',
    inputSchema: objectSchema({ query: { type: 'string', description: 'Image search query.' }, count: COUNT }, [
      'query',
    ]),
    risks: ['network', 'read'],
    requiresApproval: false,
    parallelizable: true,
  },
  async ({ query, count }, { signal }) => {
    if (!query) return 'Error: image_search requires a `query` string.';
    const adapter = getWebSearchAdapter();
    if (!adapter) return NO_PROVIDER_MSG;
    // An adapter may lack image search, so this is asked before the call rather than left to fail
    // in the try.
    if (!adapter.imageSearch) return `Error: ${adapter.label} does not support image search.`;
    try {
      const hits = await adapter.imageSearch(query, { count: boundedCount(count), signal });
      const list = numbered(hits, (hit) => [`thumbnail: ${hit.thumbnail_url}`, `source: ${hit.source_url}`]);
      return list || `No image results from ${adapter.label} for: ${query}`;
    } catch (error) {
      return `Error: ${adapter.label} image search failed — ${errorMessage(error)}`;
    }
  },
);

/**
 * Numbers start at 1, and detail lines are indented by three spaces to stand under the title, as
 * in "1. Title" followed by "   source: ...". An empty title shows as "(untitled)", and no hits
 * give an empty string, on which both handlers rely.
 */
function numbered<Hit extends { title: string }>(hits: Hit[], details: (hit: Hit) => string[]): string {
  const blocks = hits.map((hit, at) => [`${at + 1}. ${hit.title || '(untitled)'}`, ...details(hit)].join('\n   '));
  return blocks.join('\n\n');
}

function linesOf({ url, snippet, date }: WebSearchResult): string[] {
  const lines = [url];
  // Runs of whitespace, line breaks included, shrink to one space, so a snippet cannot break the
  // list's layout. A blank snippet adds no line.
  if (snippet.trim()) lines.push(snippet.replace(/\s+/g, ' ').trim());
  if (date) lines.push(`(${date})`);
  return lines;
}
