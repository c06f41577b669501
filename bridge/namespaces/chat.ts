import { event, request } from '../declare';
import type { Fields, TaskEvent } from '../records/common';

export const chat = {
  send: request<[request: Fields]>('chat:send', 1),
  cancel: request<[conversationId: string]>('chat:cancel', 1),
  generateTitle: request<[content: string]>('chat:generateTitle', 1),
  onChunk: event<TaskEvent & { content: string }>('chat:chunk'),
  onReasoning: event<TaskEvent & { content: string }>('chat:reasoning'),
  onDone: event<TaskEvent & Fields>('chat:done'),
  onRoundComplete: event<TaskEvent & Fields>('chat:round-complete'),
  onUserMessage: event<TaskEvent & Fields>('chat:user-message'),
  onTurnStarted: event<TaskEvent & Fields>('chat:turn-started'),
  onTurnSettled: event<TaskEvent & Fields>('chat:turn-settled'),
  onError: event<TaskEvent & { error: string }>('chat:error'),
  onToolCall: event<TaskEvent & Fields>('chat:tool-call'),
  onToolCallResult: event<TaskEvent & Fields>('chat:tool-call-result'),
  onPhase: event<TaskEvent & Fields>('chat:phase'),
  onStreamingVitals: event<TaskEvent & Fields>('chat:streaming-vitals'),
  onDocumentCreated: event<TaskEvent & Fields>('chat:document-created'),
  onVisualizationState: event<TaskEvent & Fields>('chat:visualization-state'),
  onArtifactEditProposed: event<TaskEvent & Fields>('chat:artifact-edit-proposed'),
  onAsyncEvent: event<Fields>('async-event:received'),
};
