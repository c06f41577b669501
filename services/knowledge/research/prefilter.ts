// What the text of a message tells about research before any model is asked.

import type { ResearchDepth } from '#bridge';

/**
 * Compared with the whole first word in lower case, so "fix the menu" is caught and "fixing a
 * menu" is not.
 */
const CODE_EDIT_VERBS = new Set([
  ...['fix', 'write', 'implement', 'refactor', 'add', 'remove', 'rename', 'debug', 'test', 'build', 'deploy'],
  ...['merge', 'commit', 'push', 'edit', 'create', 'delete', 'update', 'modify', 'install', 'configure', 'review'],
]);

/**
 * Looked for anywhere in the lowercased text, so entries must be in lower case. The trailing blank
 * in "compare " keeps "compared" from matching.
 */
const RESEARCH_LOUD_PHRASES = [
  ...['tell me about', 'what is the', 'what are the', 'how does', 'how do', 'why does', 'why is', 'who is'],
  ...['compare ', 'versus ', ' vs ', 'pros and cons', 'latest', 'news on', 'recent developments', 'state of the art'],
  ...['survey of', 'overview of', 'review of', 'history of'],
];

/**
 * Takes a name with a listed extension and an optional line number, as in "src/App.tsx:12?". What
 * follows must be a blank, one of four punctuation marks or the end.
 */
const PATH_LIKE_RE =
  /(^|\s)[\w./\\-]+\.(tsx?|jsx?|mjs|cjs|md|json|s?css|html|sh|py|go|rs|toml|ya?ml)(:\d+)?(?=[\s,.!?]|$)/i;

const MIN_WORDS_OF_A_STATEMENT = 8;

interface ResearchPrefix {
  verb: 'force' | 'suppress' | 'none';
  /** The trimmed message without its prefix. */
  body: string;
}

interface PrefilterDecision {
  /** Only "skip" is final: "why is the login test failing?" sounds like research too, so a model judges the rest. */
  decision: 'skip' | 'allow' | 'undecided';
  /**
   * For a skip, routeChatTurn hands this on as the reason of the route.
   */
  reason: string;
}

/** A prefix with nothing behind it is ordinary text. */
export function parseResearchPrefix(message: string): ResearchPrefix {
  const text = message.trim();
  // The word boundary keeps "/researcher" from counting as a prefix, and the s flag lets the body
  // run over several lines. In "/RESEARCH: fusion" the colon stays in the body.
  const [, prefix, body] = /^(\/research|--no-research)\b(.+)/is.exec(text) ?? [];
  if (!prefix || !body) return { verb: 'none', body: text };
  return { verb: prefix.startsWith('/') ? 'force' : 'suppress', body: body.trim() };
}

/**
 * The order matters: the tests that skip for code come before the phrases, so "Fix the latest
 * build" is skipped in spite of "latest".
 */
export function prefilterResearch(body: string, planMode: boolean): PrefilterDecision {
  const skip = (reason: string) => ({ decision: 'skip' as const, reason });
  const text = body.trim().toLowerCase();
  const words = wordsOf(text);
  const [firstWord] = words;

  if (!firstWord) return skip('empty body');
  if (planMode) return skip('plan mode active');
  if (CODE_EDIT_VERBS.has(firstWord)) return skip(`code-edit verb "${firstWord}" at start`);
  if (PATH_LIKE_RE.test(text)) return skip('contains a path-like token');
  if (text.includes('```')) return skip('contains a code fence');
  if (RESEARCH_LOUD_PHRASES.some((phrase) => text.includes(phrase))) {
    return { decision: 'allow', reason: 'research-loud phrase detected' };
  }
  // A question mark anywhere lifts the minimum, so "Is fusion near?" goes on to the model with
  // three words.
  if (words.length < MIN_WORDS_OF_A_STATEMENT && !text.includes('?')) return skip('too short and not a question');
  return { decision: 'undecided', reason: 'no decisive heuristic; ask the LLM' };
}

/**
 * Used for forced runs, where no model suggests a depth: 17 words give quick, 18 to 39 standard,
 * and 40 or more exhaustive.
 */
export function depthFromLength(question: string): ResearchDepth {
  const { length } = wordsOf(question);
  if (length >= 40) return 'exhaustive';
  return length >= 18 ? 'standard' : 'quick';
}

function wordsOf(text: string): string[] {
  return text.match(/\S+/g) ?? [];
}
