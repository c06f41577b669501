export const DEFAULT_EMBEDDER_ID = 'bge-small-en-v1.5';
