// Chunks can lack a vector: the model was missing, another one was chosen, or they were stored in a hurry, like a
// fork's seed. They are found by their words at once, and this job gives them their vectors in the background.

import type { Off } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { addVectors, type Embedded, findChunksWithoutVector, readChunkTexts } from '../store/vectors';
import { BATCH_SIZE, getEmbeddingsService } from './service';

const job = perRun<{ stop?: AbortSignal; isRunning: boolean; isDue: boolean }>(() => ({
  isRunning: false,
  isDue: false,
}));

export function startVectorBackfill(): Off {
  const stop = new AbortController();
  job().stop = stop.signal;
  const off = getEmbeddingsService().onModelReady(backfillVectors);
  backfillVectors();
  return () => {
    off();
    stop.abort();
  };
}

/** Makes the job look again. After a failure it rests until the next call, or until a model has loaded. */
export function backfillVectors(): void {
  const state = job();
  const { stop } = state;
  state.isDue = true;
  if (!stop || state.isRunning) return;
  state.isRunning = true;
  // Not at once: the caller may be in the middle of a transaction.
  setImmediate(async () => {
    while (state.isDue && !stop.aborted) {
      state.isDue = false;
      await embedMissing(stop).catch((error) => {
        if (!stop.aborted) console.warn('[embeddings] chunks are left without vectors:', errorMessage(error));
      });
    }
    state.isRunning = false;
  });
}

async function embedMissing(signal: AbortSignal): Promise<void> {
  const rowids = findChunksWithoutVector();
  for (let start = 0; start < rowids.length; start += BATCH_SIZE) {
    const chunks = readChunkTexts(rowids.slice(start, start + BATCH_SIZE));
    const embedded = await embedPassages(chunks, signal);
    addVectors(
      chunks.map(({ id }) => id),
      embedded,
    );
  }
}

/** The vectors come with their model's id, because another model may be active by the time they are stored. */
export async function embedPassages(passages: { text: string }[], signal?: AbortSignal): Promise<Embedded> {
  const service = getEmbeddingsService();
  const embedderId = service.getActiveEmbedderId();
  const texts = passages.map(({ text }) => text);
  return { embedderId, vectors: await service.embed(texts, signal) };
}
