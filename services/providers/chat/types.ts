import type { ApiToolCall, Fields, StreamVitals } from '#bridge';

export type ApiContentPart =
  { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string; detail: 'auto' } };

/** A message in the form that providers take. It is sent unchanged. */
export interface ApiMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  /** Parts in a user message with images; may be null in an assistant message with tool calls. */
  content: string | ApiContentPart[] | null;
  tool_calls?: ApiToolCall[];
  tool_call_id?: string;
  /** Only for models that want their reasoning sent back. */
  reasoning_content?: string;
}

/** A tool in the form that providers take. */
export interface ApiTool {
  type: 'function';
  function: { name: string; description?: string; parameters?: Fields };
}

/** On whose behalf a request is made. A request without one leaves nothing in the event log. */
export interface ModelRequestAudit {
  conversationId?: string;
  correlationId?: string;
  /** The caller's use, such as "goal-extraction" or the type of a sub-agent. */
  role?: string;
  purpose?: 'main' | 'other' | 'sub-agent';
}

export interface ChatOnceResult {
  content: string;
  reasoning?: string;
}

/**
 * Exactly one of `onDone` and `onError` is called, once, and nothing after it. A retry delivers the reply from its
 * beginning again without withdrawing earlier fragments. Callbacks are not awaited and must not throw.
 */
export interface ChatStreamCallbacks {
  onChunk(text: string): void;
  onReasoning?(text: string): void;
  onVitals?(vitals: StreamVitals): void;
  /** The next fragment, if one comes, is the first of a new attempt. */
  onRetry?(): void;
  /** After a cancellation `content` ends in " [cancelled]" and there are no tool calls. */
  onDone(content: string, toolCalls?: ApiToolCall[], reasoning?: string): void;
  /** `partial` comes from the latest attempt that received any text or reasoning. */
  onError(message: string, partial: { content: string; reasoning?: string }): void;
}
