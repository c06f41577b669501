// Clusters that use the same words and yet were not grouped may contradict each other. A model is asked about the
// likeliest pairs.

import { setImmediate as letOthersRun } from 'node:timers/promises';
import { asString, errorMessage } from '#services/base';
import { askModel, jsonObjectIn, type ResearchContext } from '../sources/ask-model';
import { countShared, wordSet } from '../sources/words';
import type { ClaimCluster, DisputedPair } from './corroborate';

/**
 * Each pair costs one model call, so this also bounds the calls that findDisputes makes.
 */
const MAX_OPPOSITION_PAIRS = 12;
/** Of the words of the shorter claim. */
const MIN_OVERLAP = 0.15;

const OPPOSITION_SYSTEM_PROMPT = `\
You decide whether two factual claims about the same topic contradict each other.

Answer strict JSON and nothing else:
{"contradicts": <boolean>, "reason": "<a short explanation of under 25 words>"}

Two claims contradict when they cannot both be true at the same time for the same referent. They merely differ when \
they are about different aspects of the topic. They corroborate when they say the same thing in other words.

Examples:
- "The tower is 300 m tall" and "The tower is 410 m tall" contradict.
- "The reactor is hard to build" and "The reactor is expensive" do not.
- "The effect has been demonstrated" and "The effect is purely theoretical" contradict.
- "The trip takes 5 hours" and "The trip takes 4 to 6 hours" do not.`;

/**
 * Pairs are asked about one after the other, and a cluster may end up in several disputes. A pair
 * whose call fails or whose answer cannot be read counts as undisputed.
 */
export async function findDisputes(clusters: ClaimCluster[], context: ResearchContext): Promise<DisputedPair[]> {
  const disputed: DisputedPair[] = [];
  for (const { a, b } of await buildOppositionCandidates(clusters, context.signal)) {
    const verdict = await askIfOpposed(a, b, context);
    if (verdict?.contradicts === true) disputed.push({ a, b, reason: asString(verdict.reason) ?? 'no reason given' });
  }
  return disputed;
}

/** The pairs that share the most words; among equals, the earlier. */
async function buildOppositionCandidates(clusters: ClaimCluster[], signal: AbortSignal) {
  // The first claim speaks for its whole cluster, here and in the prompt.
  const worded = clusters.map((cluster) => ({ cluster, words: wordSet(cluster.representative.text, 3) }));
  let best: { a: ClaimCluster; b: ClaimCluster; overlap: number }[] = [];
  for (const [index, a] of worded.entries()) {
    // Each round gives way to other work on the event loop, and an aborted signal ends the search
    // here with a rejection.
    await letOthersRun(undefined, { signal });
    // Starting behind the current index gives each pair once, with the earlier cluster as a, and
    // pairs no cluster with itself.
    for (const b of worded.slice(index + 1)) {
      // Three shared words between sets of 4 and 10 give 3 / 4 = 0.75. Without the 1, a claim with
      // no words would divide 0 by 0; now it gives 0 and is left out.
      const overlap = countShared(a.words, b.words) / (Math.min(a.words.size, b.words.size) || 1);
      if (overlap >= MIN_OVERLAP) best.push({ a: a.cluster, b: b.cluster, overlap });
    }
    // Cutting after each round keeps the list short and loses nothing, since a pair outside the
    // best twelve cannot come back. The sort is stable, which keeps earlier pairs ahead of equal
    // later ones.
    best = best.sort((first, second) => second.overlap - first.overlap).slice(0, MAX_OPPOSITION_PAIRS);
  }
  return best;
}

async function askIfOpposed(a: ClaimCluster, b: ClaimCluster, context: ResearchContext) {
  const prompt = `Claim A: ${a.representative.text}\nClaim B: ${b.representative.text}`;
  try {
    return jsonObjectIn(await askModel('opposition', OPPOSITION_SYSTEM_PROMPT, prompt, context));
  } catch (error) {
    // A cancelled run must stop here; otherwise the loop would go on to the next pair as after an
    // ordinary failure.
    context.signal.throwIfAborted();
    console.warn(`[research/corroborator] opposition LLM call failed: ${errorMessage(error)}`);
    return undefined;
  }
}
