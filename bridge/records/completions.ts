import type { Fields } from './common';

/** A tool call as a model asked for it. */
export interface ApiToolCall {
  /** Empty when the provider sent none, and not always unique. */
  id: string;
  type: 'function';
  /** `arguments` is the text as it was received: it need not be valid JSON. */
  function: { name: string; arguments: string };
  /** What a provider attached to the call and wants back with it, such as the thought signature of Gemini. */
  extra_content?: Fields;
}

/** The user's sampling parameters for one model. */
export interface ModelParams {
  temperature?: number;
  topP?: number;
  /** Null and absent both mean the model's default. */
  maxTokens?: number | null;
}

/** The heartbeat of a streamed completion. Every figure is about its current attempt. */
export interface StreamVitals {
  /** 0 before the first chunk. */
  lastChunkAt: number;
  /** Counted from the start of the attempt until a chunk has come. */
  msSinceLastChunk: number;
  chunkCount: number;
  tokenEstimate: number;
  attemptElapsedMs: number;
}
