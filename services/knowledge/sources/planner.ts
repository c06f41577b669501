// A model turns the question into a few search queries, each from another angle.

import type { ResearchDepth } from '#bridge';
import { isRecord, listOf, trimmedText } from '#services/base';
import { askModel, jsonObjectIn, type ResearchContext } from './ask-model';
import { countShared, wordSet } from './words';

const DEPTH_TARGET_COUNT: Record<ResearchDepth, number> = { quick: 3, standard: 5, exhaustive: 8 };
/**
 * A query stays when it is exactly at the limit: "aa bb cc" and "aa bb cc dd" share 3 of 4 words,
 * which is 0.75, so both are kept.
 */
const MAX_SIMILARITY = 0.75;

const plannerPrompt = (count: number) => `\
You are a research-query planner. Emit ${count} short web-search queries that cover distinct angles of the user's \
question, so that a downstream pipeline can build a thorough, well-sourced answer.

Answer strict JSON and nothing else, of this shape:
{"queries": [{"q": "<the search query>", "angle": "<what this angle covers, in 3 to 6 words>"}]}

Each query must:
- be a real web-search query of 3 to 8 words, without quotation marks, and without search operators unless they are essential;
- take a different angle from every other query. The angles are: factual baseline, recent developments or news, \
comparisons and alternatives, opposing views or criticism, technical deep dive, primary sources, expert opinion, \
statistical or quantitative data;
- be specific enough to return relevant results: no vague single words.

Return exactly ${count} queries, no more and no fewer, and nothing outside the JSON.`;

/**
 * Added to the same prompt on the second try. The rejected reply itself is not passed along.
 */
const RETRY_SUFFIX = `

IMPORTANT: your previous response was not valid JSON matching the schema. Return only the JSON object, with no prose \
and no markdown fences.`;

export interface PlannedQuery {
  q: string;
  angle: string;
}

export async function planQueries(
  question: string,
  depth: ResearchDepth,
  context: ResearchContext,
): Promise<PlannedQuery[]> {
  const count = DEPTH_TARGET_COUNT[depth];
  // The first round uses the plain prompt, the second adds the reminder. Only a reply without a
  // usable query leads to the second round; an error thrown by the model call goes straight to the
  // caller.
  for (const suffix of ['', RETRY_SUFFIX]) {
    const queries = parsePlannerOutput(await askModel('planner', plannerPrompt(count) + suffix, question, context));
    // Near-duplicates go before the cut, so they take no place from a distinct query. One usable
    // query is enough to succeed, so the plan may be shorter than the target, but it is not empty:
    // the first query has nothing to be compared with and stays.
    if (queries.length > 0) return dedupePlannedQueries(queries).slice(0, count);
  }
  throw new Error('Planner failed to produce valid JSON after retry.');
}

/**
 * Entries are judged one by one: one without a query text is dropped and the rest survive, while a
 * missing angle gets a placeholder. An unreadable reply gives an empty list, which the caller
 * takes as the sign to try again.
 */
function parsePlannerOutput(reply: string): PlannedQuery[] {
  return listOf(jsonObjectIn(reply)?.queries)
    .filter(isRecord)
    .map(({ q, angle }) => ({ q: trimmedText(q), angle: trimmedText(angle) || 'unspecified' }))
    .filter(({ q }) => q);
}

/**
 * Each query is compared with those already kept, not with dropped ones, so of two similar queries
 * the earlier wins.
 */
function dedupePlannedQueries(queries: PlannedQuery[]): PlannedQuery[] {
  const kept: PlannedQuery[] = [];
  for (const query of queries) {
    if (kept.every(({ q }) => similarity(q, query.q) <= MAX_SIMILARITY)) kept.push(query);
  }
  return kept;
}

/** The share of all their words that both queries have. */
function similarity(first: string, second: string): number {
  // Word order, case, punctuation and single characters do not count: "CC, bb aa" equals "aa bb
  // cc".
  const [a, b] = [wordSet(first, 2), wordSet(second, 2)];
  const shared = countShared(a, b);
  const all = a.size + b.size - shared;
  // Two queries without any word of two characters count as the same, so the second is dropped.
  return all === 0 ? 1 : shared / all;
}
