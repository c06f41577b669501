// A model writes the report from the claims. Its citations are checked, and the bibliography is not left to it.

import { askModel, type ResearchContext } from '../sources/ask-model';
import type { CuratedSource } from '../sources/collect';
import type { ClaimCluster, ClaimSet } from './corroborate';

/**
 * The code below enforces only part of this: at least one citation, no number outside the pool,
 * and no source list by the model. The other rules rest on the model. The kinds of claim named
 * here match the section headers in buildUserMessage, so change both together.
 */
const SYSTEM_PROMPT = `\
You write a sourced markdown research report. You are given a question; corroborated claims, tagged with the citation \
numbers that back them (several numbers mean independent agreement); single-source claims; disputed claim pairs; and \
a numbered source pool, whose numbers are the only citations allowed.

All of these rules must hold:
- Every paragraph has at least one inline citation in square brackets, such as [3] or [1, 4].
- Cite only numbers of the source pool. Never invent one.
- Corroborated claims may be stated as fact, with their numbers.
- Single-source claims must begin with "According to [n],", using the number and not the word "source".
- Disputed claims must be presented as a disagreement that cites both sides ("some sources report …, others maintain \
…"), optionally tagged [disputed].
- State no fact outside the claim set.
- Write no "## Sources" or "## Bibliography" section, and begin no heading with either word: the pipeline appends \
one with exact URLs.
- Begin with an executive summary of two or three sentences as its own paragraph, cited like the rest. Sections follow.

Output pure markdown: no JSON, no preamble, no code fences. The first paragraph is the executive summary. Sections \
use "##" headings. Write no level-one heading, since the chat surface adds its own.`;

class MissingCitationError extends Error {
  override name = 'MissingCitationError';
  constructor() {
    super('Research report contains no usable source citations. No verified report was produced.');
  }
}

/**
 * The numbers are kept as a field because describeFailure in runs.ts words its own message from
 * them.
 */
export class FabricatedCitationError extends Error {
  override name = 'FabricatedCitationError';
  constructor(readonly invented: number[]) {
    super(`Synthesizer produced fabricated citation ref(s) not present in the source pool: ${invented.join(', ')}.`);
  }
}

interface SynthesizedReport {
  markdown: string;
  /** The first paragraph. */
  summary: string;
  /** In the order of first citation. */
  citedSources: CuratedSource[];
}

/** A report that cites a number it was not given is sent back once. */
export async function synthesizeReport(
  question: string,
  claimSet: ClaimSet,
  pool: CuratedSource[],
  accessedDate: string,
  context: ResearchContext,
): Promise<SynthesizedReport> {
  // Sources keep their pool numbers, so the list may have gaps. If only sources 1 and 4 of four
  // have claims, the model is offered [1] and [4], and a [2] in its report counts as invented.
  const citable = sourcesWithClaims(pool, claimSet);
  const request = buildUserMessage(question, claimSet, [...citable.values()]);

  async function write(prompt: string) {
    const reply = await askModel('synthesizer', SYSTEM_PROMPT, prompt, context);
    // Cuts from the first such heading to the end of the reply, whatever follows it. This comes
    // before the citations are read, so that numbers found only in a source list of the model's
    // own do not count as cited.
    const body = reply.replace(/\n\s*##\s*(sources|bibliography).*/is, '').trim();
    const cited = extractCitationRefs(body);
    // Thrown out of synthesizeReport at once: a draft without citations gets no second try, unlike
    // one with invented numbers.
    if (cited.length === 0) throw new MissingCitationError();
    return { body, cited, invented: cited.filter((n) => !citable.has(n)) };
  }

  let draft = await write(request);
  // The retry repeats the whole request, since askModel sends no earlier turns. It passes through
  // the same checks, so there are at most two model calls.
  if (draft.invented.length > 0) {
    // One message, since some providers refuse two of the user in a row.
    draft = await write(
      `${request}\nYour previous report cited indices ${draft.invented.join(', ')} which are NOT in the source pool. Regenerate using ONLY indices from the SOURCE POOL listed earlier.`,
    );
  }
  if (draft.invented.length > 0) throw new FabricatedCitationError(draft.invented);

  // A Set keeps the order of insertion, so citations [3], [1, 4], [3] list the sources as 3, 1, 4.
  // Every number is known to be citable by now; the empty fallback only satisfies the type of get.
  const citedSources = [...new Set(draft.cited)].flatMap((n) => citable.get(n) ?? []);
  const bibliography = citedSources.map((source) => `[${source.n}] ${linkTo(source)} — accessed ${accessedDate}`);
  const markdown = `${draft.body}\n\n## Sources\n\n${bibliography.join('\n')}\n`;
  return { markdown, summary: firstParagraph(draft.body), citedSources };
}

/** By number. A page that could not be read, or said nothing, supports nothing. */
function sourcesWithClaims(pool: CuratedSource[], { accepted, singleSource, disputed }: ClaimSet) {
  // Both sides of a dispute count, or the model could not cite the disagreement it is told to
  // present.
  const clusters = [...accepted, ...singleSource, ...disputed.flatMap(({ a, b }) => [a, b])];
  const numbers = new Set(clusters.flatMap(sourceNumbers));
  return new Map(pool.filter(({ n }) => numbers.has(n)).map((source) => [source.n, source]));
}

/**
 * One number for each claim, so a source with two claims in the cluster appears twice. The Set in
 * sourcesWithClaims removes such repeats.
 */
function sourceNumbers({ claims }: ClaimCluster): number[] {
  return claims.map(({ source_n }) => source_n);
}

function buildUserMessage(question: string, claimSet: ClaimSet, sources: CuratedSource[]): string {
  // A section without lines loses its header too, so the model is not shown an empty category. The
  // trailing empty string becomes the blank line between sections.
  const section = (header: string, lines: string[]) => (lines.length > 0 ? [header, ...lines, ''] : []);
  const quoted = ({ representative }: ClaimCluster) => `"${representative.text}" [from ${representative.source_n}]`;
  return [
    `QUESTION: ${question}`,
    '',
    ...section(
      'SOURCE POOL (these are the ONLY indices you may cite):',
      sources.map(({ n, title, registrableDomain }) => `[${n}] ${title} — ${registrableDomain}`),
    ),
    ...section(
      'CORROBORATED CLAIMS (≥ 2 independent domains):',
      claimSet.accepted.map((one) => `- ${one.representative.text}  [supported by ${sourceNumbers(one).join(', ')}]`),
    ),
    ...section(
      'SINGLE-SOURCE CLAIMS (use "According to [n]," prefix):',
      claimSet.singleSource.map(({ representative }) => `- ${representative.text}  [from ${representative.source_n}]`),
    ),
    ...section(
      'DISPUTED CLAIM PAIRS (must be presented as disagreement, citing both sides):',
      claimSet.disputed.map(({ a, b, reason }) => `- A: ${quoted(a)}\n  B: ${quoted(b)}\n  Reason: ${reason}`),
    ),
  ].join('\n');
}

/** Every number of "[3]" and "[1, 4]", outside fenced code. */
function extractCitationRefs(body: string): number[] {
  // Fenced code goes first, so that an index such as items[0] in a code sample is not taken for a
  // citation. The pattern wants digits and commas alone, so [disputed] and [1-3] are passed over.
  const groups = body.replace(/```.*?```/gs, ' ').match(/\[\d+(?:\s*,\s*\d+)*\]/g) ?? [];
  // "[1, 4]" loses its brackets and is split into "1" and " 4"; Number ignores the space and gives
  // 1 and 4.
  return groups.flatMap((group) => group.slice(1, -1).split(',').map(Number));
}

/** Title and address are a stranger's, and must not end the link to begin one of their own. */
function linkTo({ title, url }: CuratedSource): string {
  // A line break in a title would break up its bibliography entry, so whitespace is collapsed
  // first. Then the characters that could open or close a link, code or tag are escaped: "A [b]"
  // becomes "A \[b\]".
  const text = title.replace(/\s+/g, ' ').replace(/[\\[\]<`]/g, '\\$&');
  // A space becomes %20, since a bare one would end the link's target. Parentheses get a
  // backslash, so that an address containing ")" does not close the link early.
  return `[${text}](${url.replace(/\s/g, encodeURIComponent).replace(/[\\()]/g, '\\$&')})`;
}

function firstParagraph(body: string): string {
  // One leading heading is dropped, then the text up to the first blank line is taken. "##
  // Summary", a blank line and "Short answer [1]." give "Short answer [1]."
  const [paragraph = ''] = body.replace(/^#+ .*\n+/, '').split(/\n\s*\n/, 1);
  return paragraph.trim();
}
