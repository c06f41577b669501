// The planned queries become the source pool: the numbered list that every later stage refers to.

import type { ResearchDepth } from '#bridge';
import { errorMessage } from '#services/base';
import type { WebSearchOptions } from '#services/web';
import { searchCascade } from './cascade';
import type { PlannedQuery } from './planner';
import { runPool } from './pool';
import { SPAM_DOMAINS, trustScoreFor } from './trust';
import { canonicalUrl, compareTexts, dedupeByCanonicalUrl, registrableDomain } from './urls';

/**
 * Besides capping the finished pool, this limits what one query asks for: "quick" asks for 12
 * results a query, the other depths for 15.
 */
const MAX_SOURCES: Record<ResearchDepth, number> = { quick: 12, standard: 25, exhaustive: 50 };
const MAX_SOURCES_PER_SITE = 3;
const MAX_RESULTS_PER_QUERY = 15;
const SEARCHES_AT_ONCE = 4;

export interface CuratedSource {
  /** Its number in the pool, from 1. A report cites it by this. */
  n: number;
  url: string;
  canonicalUrl: string;
  title: string;
  snippet: string;
  registrableDomain: string;
  trustScore: number;
  /**
   * When several queries found the page, this is the earliest of them in the plan, since the later
   * hits are dropped as duplicates.
   */
  sourceQuery: string;
  sourceAngle: string;
  provider: string;
}

export interface SourceCollection {
  sources: CuratedSource[];
  providersUsed: string[];
  /** The hits before any was dropped. */
  rawCount: number;
  /** One for each query that found nothing. */
  errors: { query: string; error: string }[];
}

/**
 * A hit has no number until sorting and cutting are done, because the number is its final place in
 * the pool.
 */
type Hit = Omit<CuratedSource, 'n'>;

export async function collectSources(
  queries: PlannedQuery[],
  depth: ResearchDepth,
  signal: AbortSignal,
): Promise<SourceCollection> {
  const count = Math.min(MAX_RESULTS_PER_QUERY, MAX_SOURCES[depth]);
  const errors: SourceCollection['errors'] = [];
  // A failed search becomes a note and an empty list. A rejection here would reject the whole pool
  // run and lose what the other queries found.
  const searchOrNote = (query: PlannedQuery) =>
    search(query, { count, signal }).catch((error) => {
      errors.push({ query: query.q, error: errorMessage(error) });
      return [];
    });
  // The answers come in the order of the queries, whichever search ends first, so the choice among
  // duplicates below does not depend on timing.
  const hits = (await runPool(queries, searchOrNote, SEARCHES_AT_ONCE, signal)).flat();

  // The order of steps matters. Duplicates go before the cap, or they would use up their site's
  // three places. Hits of one site share a trust score, so capping before the sort loses no
  // better-scored hit. Ties are ordered by address, which keeps the numbering independent of the
  // order of finding.
  const sources = capPerSite(dedupeByCanonicalUrl(hits.filter((hit) => !SPAM_DOMAINS.has(hit.registrableDomain))))
    .sort((a, b) => b.trustScore - a.trustScore || compareTexts(a.canonicalUrl, b.canonicalUrl))
    .slice(0, MAX_SOURCES[depth])
    .map((hit, index) => ({ n: index + 1, ...hit }));
  return { sources, providersUsed: [...new Set(hits.map(({ provider }) => provider))], rawCount: hits.length, errors };
}

/** Fails when nothing is found, with what each provider answered. */
async function search({ q, angle }: PlannedQuery, options: WebSearchOptions): Promise<Hit[]> {
  const { results, providersUsed, errors } = await searchCascade(q, options);
  // Without mergeAll the cascade stops at the first provider with results, so there is at most one
  // name here and it fits every result.
  const [provider] = providersUsed;
  if (!provider) throw new Error(errors.map(({ provider, error }) => `${provider}: ${error}`).join(' | '));
  return results.map(({ url, title, snippet }) => ({
    url,
    canonicalUrl: canonicalUrl(url),
    title,
    snippet,
    registrableDomain: registrableDomain(url),
    trustScore: trustScoreFor(registrableDomain(url)),
    sourceQuery: q,
    sourceAngle: angle,
    provider,
  }));
}

function capPerSite(hits: Hit[]): Hit[] {
  const counts = new Map<string, number>();
  return hits.filter(({ registrableDomain: site }) => {
    // The count includes the hit at hand only afterwards: the third of a site sees 2 and stays,
    // the fourth sees 3 and goes.
    const earlier = counts.get(site) ?? 0;
    counts.set(site, earlier + 1);
    return earlier < MAX_SOURCES_PER_SITE;
  });
}
