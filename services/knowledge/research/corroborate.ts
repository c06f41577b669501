// Claims that say the same are grouped, and each group is judged by the sites that stand behind it.

import { setImmediate as letOthersRun } from 'node:timers/promises';
import { errorMessage } from '#services/base';
import type { ResearchContext } from '../sources/ask-model';
import type { CuratedSource } from '../sources/collect';
import { countShared } from '../sources/words';
import type { ExtractedClaim } from './claims';
import { findDisputes } from './disputes';

const MIN_SIMILARITY = 0.78;
const GROUPED_DIGITS = /(?<![\d.])\d{1,3}(?:[,'’\p{Zs}]\d{3})+(?!\d)/gu;

export interface ClaimCluster {
  id: string;
  /** The first claim. All comparisons are made with it. */
  representative: ExtractedClaim;
  claims: ExtractedClaim[];
  supportingDomains: string[];
}

export interface DisputedPair {
  a: ClaimCluster;
  b: ClaimCluster;
  reason: string;
}

/** A cluster that is disputed stands in neither of the other two lists. */
export interface ClaimSet {
  /** Backed by two sites or more. */
  accepted: ClaimCluster[];
  singleSource: ClaimCluster[];
  disputed: DisputedPair[];
}

type Group = [ExtractedClaim, ...ExtractedClaim[]];

export interface EmbeddingsProvider {
  /** One vector of unit length for each text. */
  embed(texts: string[], signal: AbortSignal): Promise<Float32Array[]>;
}

/** Without embeddings nothing can be compared, and every claim counts as that of a single source. */
export async function corroborate(
  claims: ExtractedClaim[],
  sources: CuratedSource[],
  embeddings: EmbeddingsProvider,
  context: ResearchContext,
): Promise<ClaimSet> {
  const vectors = await embedClaims(claims, embeddings, context.signal);
  const groups = vectors ? await groupClaims(claims, vectors, context.signal) : claims.map((claim): Group => [claim]);
  const clusters = groups.map((members, index) => {
    const backers = sources.filter(({ n }) => members.some(({ source_n }) => source_n === n));
    const supportingDomains = [...new Set(backers.map(({ registrableDomain }) => registrableDomain))].sort();
    return { id: `c${index}`, representative: members[0], claims: members, supportingDomains };
  });

  const disputed = vectors ? await findDisputes(clusters, context) : [];
  const undisputed = clusters.filter((cluster) => !disputed.some(({ a, b }) => cluster === a || cluster === b));
  return {
    accepted: undisputed.filter(({ supportingDomains }) => supportingDomains.length >= 2),
    singleSource: undisputed.filter(({ supportingDomains }) => supportingDomains.length < 2),
    disputed,
  };
}

async function embedClaims(claims: ExtractedClaim[], embeddings: EmbeddingsProvider, signal: AbortSignal) {
  try {
    const texts = claims.map(({ text }) => text);
    const vectors = await embeddings.embed(texts, signal);
    if (vectors.length === claims.length) return vectors;
    console.warn(
      `[research/corroborator] embedding count ${vectors.length} ≠ claims count ${claims.length}; falling back`,
    );
  } catch (error) {
    signal.throwIfAborted();
    console.warn(
      '[research/corroborator] embeddings unavailable; treating every claim as single-source:',
      errorMessage(error),
    );
  }
  return null;
}

/** A claim joins the first group whose first claim says the same. */
async function groupClaims(claims: ExtractedClaim[], vectors: Float32Array[], signal: AbortSignal) {
  const groups: { vector: Float32Array; numbers: Set<number>; members: Group }[] = [];
  for (const [index, claim] of claims.entries()) {
    // Over a thousand claims make half a million comparisons.
    await letOthersRun(undefined, { signal });
    const vector = vectors[index] ?? new Float32Array();
    const numbers = numbersIn(claim.text);
    const same = groups.find((group) => dot(group.vector, vector) >= MIN_SIMILARITY && !differ(group.numbers, numbers));
    if (same) same.members.push(claim);
    else groups.push({ vector, numbers, members: [claim] });
  }
  return groups.map(({ members }) => members);
}

function dot(a: Float32Array, b: Float32Array): number {
  let sum = 0;
  for (let index = 0; index < a.length; index++) sum += (a[index] ?? 0) * (b[index] ?? 0);
  return sum;
}

function numbersIn(text: string): Set<number> {
  const ungrouped = text.replace(GROUPED_DIGITS, (digits) => digits.replace(/\D/g, ''));
  return new Set(ungrouped.match(/\d+(?:\.\d+)?/g)?.map(Number));
}

/** Whether each has a number that the other lacks. Embeddings hardly tell "1,280 m long" from "1,380 m long". */
function differ(a: Set<number>, b: Set<number>): boolean {
  return countShared(a, b) < Math.min(a.size, b.size);
}
