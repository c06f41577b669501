/*
 * Keeps the collections, their documents, the embedders and the progress of ingest jobs for the
 * window. Actions send a request and change the state once it has succeeded; selecting a
 * collection changes it at once and then loads its documents. Progress events arrive through
 * `applyProgress`, and the end of a job leads to a throttled reload of whichever collection is
 * active by then.
 */
import { create } from 'zustand';
import {
  DEFAULT_EMBEDDER_ID,
  type EmbedderCatalogEntry,
  type IngestFile,
  type IngestProgress,
  type IpcResult,
  type RagCollection,
  type RagDocument,
} from '#bridge';
import { request } from './request';
import { toast } from './toasts';

/** Each finished file changes the list of documents, which may be thousands long. */
const RELOAD_INTERVAL_MS = 1000;

/** The library of documents. A failure becomes a toast. */
interface RagStore {
  collections: RagCollection[];
  collectionsLoaded: boolean;
  activeCollectionId: string | null;
  /** By collection, for those that were opened. */
  documents: ReadonlyMap<string, RagDocument[]>;
  documentsLoading: ReadonlySet<string>;
  /** The last event of each job. A job runs until its phase is "ready" or "error". */
  ingestProgress: ReadonlyMap<string, IngestProgress>;
  embedders: EmbedderCatalogEntry[];
  activeEmbedderId: string | null;

  loadCollections(): Promise<void>;
  createCollection(name: string, description?: string, embedderId?: string): Promise<RagCollection | null>;
  renameCollection(id: string, name: string): Promise<void>;
  deleteCollection(id: string): Promise<void>;
  selectCollection(id: string | null): void;
  loadEmbedders(): Promise<void>;
  setActiveEmbedder(id: string): Promise<void>;
  loadDocuments(collectionId: string): Promise<void>;
  /** Answers the id of the job. */
  submitIngest(collectionId: string, files: IngestFile[]): Promise<string | null>;
  cancelIngest(jobId: string): Promise<void>;
  reingestDocument(id: string): Promise<void>;
  deleteDocument(id: string): Promise<void>;
  /** Needs every event for as long as the window lives: a job whose end is missed would seem to run for ever. */
  applyProgress(event: IngestProgress): void;
}

export const useRagStore = create<RagStore>((set, get) => {
  // "free" means that a reload may start now, "resting" that one started within the interval, and
  // "due" that another was asked for meanwhile. It stands outside the store's state, so changing
  // it notifies no subscriber.
  let reloads: 'free' | 'resting' | 'due' = 'free';

  async function reloadActiveCollection(): Promise<void> {
    const { activeCollectionId, loadDocuments } = get();
    if (activeCollectionId) await loadDocuments(activeCollectionId);
  }

  /** At once, or when the interval since the last time is over. */
  function reloadSoon(): void {
    if (reloads !== 'free') {
      reloads = 'due';
      return;
    }
    reloads = 'resting';
    void reloadActiveCollection();
    // With files finishing at 0, 300 and 700 ms, the first reloads at once and the other two only
    // mark it due. The timer at 1000 ms then reloads once for both and starts a new rest, so the
    // last change is not lost.
    setTimeout(() => {
      const due = reloads === 'due';
      // Has to come before the call below, which would otherwise find the state taken and only
      // mark it due again, with no timer left to act on it.
      reloads = 'free';
      if (due) reloadSoon();
    }, RELOAD_INTERVAL_MS);
  }

  return {
    collections: [],
    collectionsLoaded: false,
    activeCollectionId: null,
    documents: new Map(),
    documentsLoading: new Set(),
    ingestProgress: new Map(),
    embedders: [],
    activeEmbedderId: null,

    async loadCollections() {
      const answer = await attempt(window.api.rag.collection.list(), 'Failed to load collections');
      if (answer.success) set({ collections: answer.data, collectionsLoaded: true });
    },

    // The default is worked out at each call, so it follows the embedder active at that moment,
    // and falls back to the constant while none is known.
    async createCollection(name, description, embedderId = get().activeEmbedderId ?? DEFAULT_EMBEDDER_ID) {
      const answer = await attempt(
        window.api.rag.collection.create({ name, description, embedderId }),
        'Create failed',
      );
      if (!answer.success) return null;
      // A new collection gets an empty list here and becomes active without a request for its
      // documents.
      set(({ collections, documents }) => ({
        collections: [answer.data, ...collections],
        documents: new Map(documents).set(answer.data.id, []),
        activeCollectionId: answer.data.id,
      }));
      return answer.data;
    },

    async renameCollection(id, name) {
      const answer = await attempt(window.api.rag.collection.update(id, { name }), 'Rename failed');
      if (answer.success) set({ collections: get().collections.map((old) => (old.id === id ? answer.data : old)) });
    },

    async deleteCollection(id) {
      const { success } = await attempt(window.api.rag.collection.delete(id), 'Delete failed');
      if (!success) return;
      set(({ collections, documents, activeCollectionId }) => ({
        collections: collections.filter((collection) => collection.id !== id),
        documents: new Map([...documents].filter(([collectionId]) => collectionId !== id)),
        activeCollectionId: activeCollectionId === id ? null : activeCollectionId,
      }));
    },

    selectCollection(id) {
      set({ activeCollectionId: id });
      void reloadActiveCollection();
    },

    async loadEmbedders() {
      const { embedder } = window.api.rag;
      const [catalog, active] = await Promise.all([request(embedder.catalog()), request(embedder.active())]);
      // The two answers count separately: a failed one spreads nothing, so its field keeps its
      // value, and no toast appears.
      set({
        ...(catalog.success && { embedders: catalog.data }),
        ...(active.success && { activeEmbedderId: active.data.id }),
      });
    },

    async setActiveEmbedder(id) {
      const { success } = await attempt(window.api.rag.embedder.setActive(id), 'Failed to switch embedder');
      if (!success) return;
      set({ activeEmbedderId: id });
      toast.success('Embedder switched');
    },

    async loadDocuments(id) {
      set({ documentsLoading: new Set(get().documentsLoading).add(id) });
      const answer = await attempt(window.api.rag.document.list(id), 'Failed to load documents');
      // Reads the state again after the wait, so that lists which other loads have stored
      // meanwhile are kept. A failed load leaves the former documents in place.
      set(({ documents, documentsLoading }) => ({
        documents: answer.success ? new Map(documents).set(id, answer.data) : documents,
        documentsLoading: new Set([...documentsLoading].filter((loading) => loading !== id)),
      }));
    },

    async submitIngest(collectionId, files) {
      const answer = await attempt(window.api.rag.document.ingest(collectionId, files), 'Ingest submit failed');
      if (!answer.success) return null;
      // Not awaited, so the caller gets the job id without waiting for the list.
      void get().loadDocuments(collectionId);
      return answer.data.jobId;
    },

    async cancelIngest(jobId) {
      await request(window.api.rag.document.cancel(jobId));
    },

    async reingestDocument(id) {
      const { success } = await attempt(window.api.rag.document.reingest(id), 'Reingest failed');
      if (success) await reloadActiveCollection();
    },

    async deleteDocument(id) {
      const { success } = await attempt(window.api.rag.document.delete(id), 'Delete failed');
      if (success) await reloadActiveCollection();
    },

    applyProgress(event) {
      // A new map rather than a change in place, because subscribers notice a change by the
      // reference.
      set({ ingestProgress: new Map(get().ingestProgress).set(event.jobId, event) });
      if (event.phase === 'ready' || event.phase === 'error') reloadSoon();
      // A file that fails before it has a document has no row that could show why.
      if (event.phase === 'error' && !event.documentId) toast.error(`${event.displayName}: ${event.error}`);
    },
  };
});

/**
 * Shows a failure and still hands the answer back, so callers must check `success` before they use
 * the data. An empty error text also gives way to the fallback.
 */
async function attempt<Data>(sent: Promise<IpcResult<Data>>, fallback: string): Promise<IpcResult<Data>> {
  const answer = await request(sent);
  if (!answer.success) toast.error(answer.error || fallback);
  return answer;
}
