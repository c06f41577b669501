/*
 * Answers a query from the stored chunks. The search by words runs first, then the query is
 * embedded and its nearest neighbours are looked up, and the two lists are fused and filled in
 * with text and location. A query without a usable vector still gets its hits by words, and chunks
 * held in memory are scored instead when the database cannot serve. The counts of a finished
 * retrieval are recorded as an event and returned with the results under the same id.
 */
import { randomUUID } from 'node:crypto';
import type { RagChunk, RetrievalResult, RetrievedChunk } from '#bridge';
import { errorMessage } from '#services/base';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { embedPassages } from '../embeddings/backfill';
import { readRagSettings } from '../rag-settings';
import { withFallback } from '../store/fallback';
import { queryRecords } from '../store/rows';
import { canStoreVectors, storedEmbedderId } from '../store/vectors';
import { type FusedHit, fuseRRF } from './fuse';
import { type Hit, runLexicalLeg, runVectorLeg, type Scope } from './legs';

const QUERY_PREVIEW_CHARS = 200;

interface RetrievalInput extends Scope {
  query: string;
  topN?: number;
  /** Ends the wait for the query's vector. The chunks are then found by their words alone. */
  embeddingSignal?: AbortSignal;
}

type Findings = Pick<RetrievalResult, 'results' | 'lexHits' | 'vecHits'>;

/** Searches by words and by meaning, and fuses the two rankings. */
export async function retrieveWithMeta(input: RetrievalInput): Promise<RetrievalResult> {
  const startedAt = Date.now();
  const { lexK, vecK, fusedTopN } = readRagSettings();
  const { query, topN = fusedTopN } = input;
  // In a large library each search holds up the back end for a moment. The wait for the query's vector parts them.
  const matches = withFallback(
    () => runLexicalLeg(query, input, lexK),
    () => [],
  );
  const nearest = await searchByMeaning(input, vecK);
  // The hit counts are taken before fusion, so together they may exceed the number of results: a
  // chunk found by both searches counts in each.
  const findings = withFallback<Findings>(
    () => ({
      results: hydrateChunks(fuseRRF(matches, nearest, topN)),
      lexHits: matches.length,
      vecHits: nearest.length,
    }),
    ({ chunks }) => retrieveFromMemory(chunks, input, topN),
  );

  // The results are split off so that the event holds counts and a short preview of the query, but
  // not the text of the passages.
  const { results, ...hits } = findings;
  const retrievalId = randomUUID();
  const summary = { retrievalId, ...hits, fusedCount: results.length, durationMs: Date.now() - startedAt };
  recordEvent({
    type: 'rag.query.completed',
    actorKind: 'system',
    entityKind: 'rag-retrieval',
    entityId: retrievalId,
    payload: { ...summary, scopes: input.collectionIds, queryPreview: boundedJsonPreview(query, QUERY_PREVIEW_CHARS) },
  });
  return { ...summary, results };
}

async function searchByMeaning(input: RetrievalInput, k: number): Promise<Hit[]> {
  // Checked before embedding, so that no model is asked for a vector that could not be used.
  // Setting vecK to 0 thus turns the search by meaning off.
  if (k === 0 || !canStoreVectors()) return [];
  try {
    const { embedderId, vectors } = await embedPassages([{ text: input.query }], input.embeddingSignal);
    // Distances mean something only between vectors of the same embedder. If the query was
    // embedded by another one than the stored chunks, the search by words stands alone.
    return vectors[0] && embedderId === storedEmbedderId() ? runVectorLeg(vectors[0], input, k) : [];
  } catch (error) {
    // An abort through embeddingSignal ends here too, so running out of time gives no neighbours
    // instead of a failed retrieval.
    console.warn('[rag-retrieve] the query has no vector:', errorMessage(error));
    return [];
  }
}

/** A chunk that has been deleted meanwhile is left out. */
function hydrateChunks(hits: FusedHit[]): RetrievedChunk[] {
  // The ids travel as one JSON array, so the statement stays the same however many there are.
  const chunks = queryRecords<Omit<RetrievedChunk, 'scores' | 'ranks'>>(
    `SELECT chunk.id AS chunkId, document_id AS documentId, chunk.collection_id AS collectionId, text,
       display_name AS displayName, source_path AS sourcePath, heading_path AS headingPath, page,
       line_start AS lineStart, line_end AS lineEnd
     FROM rag_chunks AS chunk JOIN rag_documents ON rag_documents.id = document_id
     WHERE chunk.id IN (SELECT value FROM json_each(@ids))`,
    { ids: JSON.stringify(hits.map(({ chunkId }) => chunkId)) },
  );
  const byId = new Map(chunks.map((chunk) => [chunk.chunkId, chunk]));
  // The query returns rows in no promised order. Walking the hits restores the fused ranking and
  // adds the scores and ranks to each row.
  return hits.flatMap((hit) => {
    const chunk = byId.get(hit.chunkId);
    return chunk ? { ...chunk, ...hit } : [];
  });
}

/** Without a database, a chunk scores by how often it holds the query's words. */
function retrieveFromMemory(chunks: RagChunk[], input: RetrievalInput, topN: number): Findings {
  const { query, collectionIds, documentIds = [] } = input;
  // Single characters are skipped, since they would match inside nearly every text.
  const words = query.toLowerCase().match(/\w{2,}/g) ?? [];
  // Splitting a text at a word gives one piece more than there are matches: "dog and dogs" split
  // at "dog" gives three pieces, so it counts 2. Parts of longer words therefore count, and
  // several query words add up.
  const counted = chunks
    .filter((chunk) => collectionIds.includes(chunk.collectionId) || documentIds.includes(chunk.documentId))
    .map(({ id: chunkId, documentId, collectionId, text, headingPath, page, lineStart, lineEnd }) => ({
      chunkId,
      score: words.reduce((count, word) => count + text.toLowerCase().split(word).length - 1, 0),
      chunk: { documentId, collectionId, displayName: documentId, text, headingPath, page, lineStart, lineEnd },
    }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score);
  // Fusing with an empty second list keeps the order and gives the hits the same scores and ranks
  // fields as a normal search. Hit and chunk are paired by index, which holds only while the chunk
  // ids are unique and the sorted list is passed unchanged.
  const results = fuseRRF(counted, [], topN).flatMap((hit, index) => {
    const found = counted[index];
    return found ? { ...found.chunk, ...hit } : [];
  });
  // Here lexHits is counted after the cut to topN, while the database path counts before it.
  return { results, lexHits: results.length, vecHits: 0 };
}
