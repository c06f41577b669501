// A model's verdict on whether a message wants research on the web.

import type { ResearchDepth } from '#bridge';
import { perRun } from '#platform';
import { asString, errorMessage, sha256Hex } from '#services/base';
import { askModel, jsonObjectIn, type ResearchContext } from '../sources/ask-model';
import { asDepth } from '../sources/settings';

/**
 * A verdict beyond this count pushes out the one that was stored first.
 */
const SESSION_CACHE_CAP = 200;

/**
 * The four keys asked for here are the ones parseClassifierOutput reads, so a key renamed on one
 * side alone falls back to its default without any error.
 */
const CLASSIFIER_SYSTEM_PROMPT = `\
You decide whether the user's message should go to a deep web-research pipeline, which fetches 12 to 50 sources and \
writes a cited report, or be handled as a normal chat turn.

Answer strict JSON and nothing else, with exactly these keys:
{"shouldResearch": <boolean>, "depth": "quick" | "standard" | "exhaustive", "confidence": <number from 0 to 1>, "reason": "<short string>"}

- shouldResearch is true only for factual or exploratory questions whose answer needs external sources to be cited, \
such as the current state of fusion energy research, a comparison of REST and GraphQL, or the latest research on dark \
matter. It is false for code editing, debugging, refactoring, writing you can do from your own knowledge, follow-ups \
to ongoing work, and personal or conversational messages.
- depth is "quick" for narrow lookups (about 12 sources), "standard" for broad questions (about 25), and "exhaustive" \
for audits or comparative deep dives (about 50).
- Be honest about your confidence. When unsure, answer shouldResearch false with a low confidence.
- reason is one sentence, with no quotation marks inside.`;

interface ResearchIntent {
  shouldResearch: boolean;
  depth: ResearchDepth;
  /** From 0 to 1. */
  confidence: number;
  reason: string;
}

/** By the hash of the message, oldest first. */
const sessionCache = perRun(() => new Map<string, ResearchIntent>());

/** Undefined without a usable verdict; the same message is then asked about again. */
export async function classifyResearchIntent(
  body: string,
  context: ResearchContext,
): Promise<ResearchIntent | undefined> {
  const cache = sessionCache();
  // The hash covers the text alone: a change of model or conversation does not lead to a new
  // question while the verdict is kept.
  const key = sha256Hex(body);
  const verdict = cache.get(key) ?? (await askClassifier(body, context));
  // On a hit this stores the same verdict again, and a Map leaves an existing key in its place.
  // The order is thus by first answer and not by last use.
  if (verdict) cache.set(key, verdict);
  // With 201 keys the slice holds the first one; with 200 or fewer it is empty and nothing is
  // deleted.
  for (const oldest of [...cache.keys()].slice(0, -SESSION_CACHE_CAP)) cache.delete(oldest);
  return verdict;
}

async function askClassifier(body: string, context: ResearchContext): Promise<ResearchIntent | undefined> {
  try {
    // The await has to stay inside the try, or a rejected call would pass the catch by.
    return parseClassifierOutput(await askModel('classifier', CLASSIFIER_SYSTEM_PROMPT, body, context));
  } catch (error) {
    console.warn('[research/intent] classifier LLM call failed:', errorMessage(error));
    return undefined;
  }
}

/**
 * Each field that is missing or of the wrong type takes a cautious value. A confidence of 1.4
 * becomes 1, while the string "0.9" becomes 0, which routeChatTurn takes for unsure.
 */
function parseClassifierOutput(reply: string): ResearchIntent | undefined {
  const verdict = jsonObjectIn(reply);
  return (
    verdict && {
      shouldResearch: verdict.shouldResearch === true,
      depth: asDepth(verdict.depth) ?? 'standard',
      confidence: typeof verdict.confidence === 'number' ? Math.min(1, Math.max(0, verdict.confidence)) : 0,
      reason: asString(verdict.reason) ?? 'no reason given',
    }
  );
}
