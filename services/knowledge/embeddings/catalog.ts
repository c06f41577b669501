import type { EmbedderCatalogEntry } from '#bridge';

const MIB = 1024 * 1024;

/** Every model must have the dimensions of the vector table. */
export const EMBEDDING_CATALOG: EmbedderCatalogEntry[] = [
  {
    id: 'bge-small-en-v1.5',
    name: 'BGE Small English v1.5',
    dimensions: 384,
    approxBytes: 33 * MIB,
    modelRef: 'Xenova/bge-small-en-v1.5',
    license: 'MIT',
    description: 'Default embedder. Strong MTEB scores, balanced speed/quality, mean-pool + L2-normalize.',
  },
  {
    id: 'all-MiniLM-L6-v2',
    name: 'all-MiniLM-L6-v2',
    dimensions: 384,
    approxBytes: 23 * MIB,
    modelRef: 'Xenova/all-MiniLM-L6-v2',
    license: 'Apache-2.0',
    description: 'Fastest option; slightly weaker on paraphrase. Auto-selected on low-RAM machines.',
  },
];

/** The commit of each repository that is downloaded, so that everybody gets the same model. */
export const PINNED_REVISIONS: Record<string, string> = {
  'Xenova/bge-small-en-v1.5': 'ea104dacec62c0de699686887e3f920caeb4f3e3',
  'Xenova/all-MiniLM-L6-v2': '751bff37182d3f1213fa05d7196b954e230abad9',
};

export function getEmbedder(id: string | undefined): EmbedderCatalogEntry | undefined {
  return EMBEDDING_CATALOG.find((embedder) => embedder.id === id);
}
