/*
 * Merges the hits of two searches into one ranking, where a chunk found by both adds up what each
 * place earns.
 */
import type { RetrievedChunk } from '#bridge';
import type { Hit } from './legs';

const RRF_K = 60;

export type FusedHit = Pick<RetrievedChunk, 'chunkId' | 'scores' | 'ranks'>;

/** Reciprocal-rank fusion: only positions count, not the legs' own scores. In a tie the lexical order holds. */
export function fuseRRF(lexical: Hit[], vector: Hit[], topN: number): FusedHit[] {
  const fused = new Map<string, FusedHit>();
  function add(leg: 'lex' | 'vec', hits: Hit[]): void {
    for (const [index, { chunkId, score }] of hits.entries()) {
      const entry = fused.get(chunkId) ?? { chunkId, scores: { fused: 0 }, ranks: {} };
      entry.ranks[leg] = index + 1;
      entry.scores[leg] = score;
      // First place earns 1/61 and second 1/62, so a chunk first in one leg and second in the
      // other gets 0.032522.
      entry.scores.fused += 1 / (RRF_K + index + 1);
      fused.set(chunkId, entry);
    }
  }
  add('lex', lexical);
  add('vec', vector);
  // A negative topN would make slice count from the end, hence the floor of zero.
  return [...fused.values()].sort((a, b) => b.scores.fused - a.scores.fused).slice(0, Math.max(0, topN));
}
