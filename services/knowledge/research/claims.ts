// A model lists the single facts that each page states.

import { capText, errorMessage, isRecord, listOf, trimmedText } from '#services/base';
import { askModel, jsonObjectIn, type ResearchContext } from '../sources/ask-model';
import type { ExtractedPage } from '../sources/pages';
import { runPool } from '../sources/pool';

/**
 * Stated in the prompt and enforced again on the reply, since a model may not keep to it.
 */
const MAX_CLAIMS_PER_SOURCE = 25;
const MAX_CLAIM_CHARS = 400;
const MAX_SPAN_CHARS = 600;
const PAGES_AT_ONCE = 6;

const CLAIMS_SYSTEM_PROMPT = `\
You extract atomic factual claims from one web page, for a downstream pipeline that corroborates them across other \
sources.

Answer strict JSON and nothing else, of this shape:
{"claims": [{"text": "<a single declarative sentence stating one fact>", "span": "<the verbatim sentence of the source that backs it>"}]}

- Each "text" states exactly one fact: subject, verb, object. No compound claims joined by "and" or "but".
- Each "span" is a verbatim or nearly verbatim substring of the source. Never paraphrase it.
- Exclude opinions, marketing language, rhetorical questions, advertisements, headlines without a body, navigation \
text and comment sections, and claims too vague to verify.
- Give at most ${MAX_CLAIMS_PER_SOURCE} claims. When the page holds more facts, choose the ${MAX_CLAIMS_PER_SOURCE} \
most central or most quantifiable.
- For a page without extractable claims answer {"claims": []}. Write nothing outside the JSON.`;

/**
 * The id joins the number of the source and the position in its list: "3-0" is the first claim
 * kept from source 3. It is unique as long as no two pages share a number.
 */
export interface ExtractedClaim {
  id: string;
  text: string;
  source_n: number;
  /** The sentence of the page that backs it, by the model's word. */
  span?: string;
}

/** A call that fails only costs the claims of its page. Its message is among the `errors`. */
export async function extractClaimsAll(
  pages: ExtractedPage[],
  context: ResearchContext,
): Promise<{ claims: ExtractedClaim[]; errors: string[] }> {
  // Shared by all the calls of the pool, so the messages stand in the order of failure, not of the
  // pages.
  const errors: string[] = [];
  // The error becomes an empty list here, so the pool sees no rejection and the other pages go on.
  const extractOrNote = (page: ExtractedPage) =>
    extractClaims(page, context).catch((error) => {
      console.warn(`[research/claims] LLM call failed for source ${page.n}: ${errorMessage(error)}`);
      errors.push(errorMessage(error));
      return [];
    });
  const claims = await runPool(pages, extractOrNote, PAGES_AT_ONCE, context.signal);
  return { claims: claims.flat(), errors };
}

/**
 * The model is not told the number of the source. It is put on the claims afterwards, so a reply
 * cannot assign them to another page.
 */
async function extractClaims({ n, title, url, fullText }: ExtractedPage, context: ResearchContext) {
  const prompt = `Source title: ${title}\nSource URL: ${url}\n\nPage content (extracted main text):\n${fullText}`;
  return parseClaimsOutput(await askModel('claims', CLAIMS_SYSTEM_PROMPT, prompt, context), n);
}

/**
 * A reply in which no JSON object is found counts as a page without claims, not as a failed call.
 */
function parseClaimsOutput(reply: string, source: number): ExtractedClaim[] {
  // Blank claims go before the cut and the numbering. Of 27 items with two blank ones, 25 remain,
  // so nothing is cut off and the ids run from 0 to 24 without a gap.
  const items = listOf(jsonObjectIn(reply)?.claims)
    .filter(isRecord)
    .filter(({ text }) => trimmedText(text));
  if (items.length > MAX_CLAIMS_PER_SOURCE) {
    console.log(`[research/claims] truncated source ${source} to ${MAX_CLAIMS_PER_SOURCE} claims.`);
  }
  // Text and span are shortened separately, so a long span may hold only part of its sentence. A
  // missing or blank one becomes undefined, and the claim is kept without it.
  return items.slice(0, MAX_CLAIMS_PER_SOURCE).map(({ text, span }, index) => ({
    id: `${source}-${index}`,
    text: capText(trimmedText(text), MAX_CLAIM_CHARS),
    source_n: source,
    span: capText(trimmedText(span), MAX_SPAN_CHARS) || undefined,
  }));
}
