import { app, DEFAULT_EMBEDDER_ID, type EmbedderCatalogEntry, type Fields, type Off } from '#bridge';
import { perRun } from '#platform';
import { errorMessage, push, untilAborted } from '#services/base';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { storedEmbedderId, switchVectorsTo } from '../store/vectors';
import { getEmbedder } from './catalog';
import { downloadMissingFiles, modelFolder } from './model-files';
import { EmbeddingsWorker } from './worker-process';

export const BATCH_SIZE = 32;
const DISPOSED = 'embeddings service disposed';

/** Nothing is started or loaded before the first vector is asked for. */
export const getEmbeddingsService = perRun(() => new EmbeddingsService());

export class EmbeddingsService {
  private readonly worker = new EmbeddingsWorker();
  private readonly disposal = new AbortController();
  /** By embedder id: the loads that have succeeded or are under way. */
  private readonly loads = new Map<string, Promise<void>>();
  private readonly readyListeners = new Set<() => void>();
  private chosenId = DEFAULT_EMBEDDER_ID;
  private switches = 0;
  private hasWarned = false;

  /** The model of the stored vectors, so that it outlasts a restart and follows a restored backup. */
  getActiveEmbedderId(): string {
    this.chosenId = getEmbedder(storedEmbedderId())?.id ?? this.chosenId;
    return this.chosenId;
  }

  /** The previous model stays at work until the new one has loaded. Of two switches at once, the later one holds. */
  async setActive(embedderId: string): Promise<EmbedderCatalogEntry> {
    const embedder = requireEmbedder(embedderId);
    const turn = ++this.switches;
    await this.load(embedder);
    if (turn !== this.switches) throw new Error('setActive: another embedder was chosen meanwhile');
    switchVectorsTo(embedder.id);
    this.chosenId = embedder.id;
    this.announceReady();
    return embedder;
  }

  /** One vector of unit length for each text, all of the model that is active at the call. */
  async embed(texts: string[], signal?: AbortSignal): Promise<Float32Array[]> {
    if (texts.length === 0) return [];
    try {
      signal?.throwIfAborted();
      const work = this.embedInBatches(requireEmbedder(this.getActiveEmbedderId()), texts, signal);
      return await (signal ? untilAborted(work, signal) : work);
    } catch (error) {
      throw signal?.aborted ? new Error('embed: aborted') : error;
    }
  }

  /** Called when a model has become usable: after its first load, and after a switch. */
  onModelReady(listener: () => void): Off {
    this.readyListeners.add(listener);
    return () => void this.readyListeners.delete(listener);
  }

  /** For the quit: the service cannot be used again. */
  dispose(): void {
    this.disposal.abort(new Error(DISPOSED));
    this.worker.end(DISPOSED);
  }

  private async embedInBatches(embedder: EmbedderCatalogEntry, texts: string[], signal?: AbortSignal) {
    await this.load(embedder).catch((error) => {
      this.warnOnce(error);
      throw error;
    });
    const vectors: Float32Array[] = [];
    for (let start = 0; start < texts.length; start += BATCH_SIZE) {
      signal?.throwIfAborted();
      vectors.push(...(await this.ask(embedder, texts.slice(start, start + BATCH_SIZE))));
    }
    return vectors;
  }

  private load(embedder: EmbedderCatalogEntry): Promise<void> {
    const load = this.loads.get(embedder.id) ?? this.downloadAndLoad(embedder);
    this.loads.set(embedder.id, load);
    return load;
  }

  private async downloadAndLoad(embedder: EmbedderCatalogEntry): Promise<void> {
    recordModelEvent('started', embedder);
    try {
      await downloadMissingFiles(embedder.modelRef, this.disposal.signal);
      await this.ask(embedder, []);
    } catch (error) {
      this.loads.delete(embedder.id);
      recordModelEvent('failed', embedder, { errorPreview: boundedJsonPreview(errorMessage(error)) });
      throw error;
    }
    recordModelEvent('completed', embedder);
    this.announceReady();
  }

  private ask({ modelRef }: EmbedderCatalogEntry, texts: string[]): Promise<Float32Array[]> {
    this.disposal.signal.throwIfAborted();
    return this.worker.embed(modelFolder(modelRef), texts);
  }

  /** All who embed can do without vectors, so nothing else would tell the user that the model is missing. */
  private warnOnce(error: unknown): void {
    if (this.hasWarned || this.disposal.signal.aborted) return;
    this.hasWarned = true;
    push(app.onWarning, { message: `Documents are searched by their words only. ${errorMessage(error)}` });
  }

  private announceReady(): void {
    for (const listener of this.readyListeners) listener();
  }
}

function requireEmbedder(id: string): EmbedderCatalogEntry {
  const embedder = getEmbedder(id);
  if (!embedder) throw new Error(`setActive: unknown embedder "${id}"`);
  return embedder;
}

function recordModelEvent(step: 'started' | 'completed' | 'failed', embedder: EmbedderCatalogEntry, more?: Fields) {
  const { id: embedderId, name, modelRef, dimensions, approxBytes } = embedder;
  recordEvent({
    type: `rag.model.download.${step}`,
    actorKind: 'system',
    severity: step === 'failed' ? 'error' : 'info',
    entityKind: 'embedder',
    entityId: embedderId,
    payload: { embedderId, name, modelRef, dimensions, approxBytes, ...more },
  });
}
