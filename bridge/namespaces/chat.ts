import { event, request } from '../declare';
import type { ArtifactEditProposal, VisualizationState } from '../records/artifacts';
import type { Fields, TaskEvent } from '../records/common';
import type { StreamVitals } from '../records/completions';
import type { DocumentCreatedEvent } from '../records/conversations';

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
  onStreamingVitals: event<TaskEvent & StreamVitals>('chat:streaming-vitals'),
  onDocumentCreated: event<DocumentCreatedEvent>('chat:document-created'),
  onVisualizationState: event<TaskEvent & { visualization: VisualizationState }>('chat:visualization-state'),
  onArtifactEditProposed: event<TaskEvent & { proposal: ArtifactEditProposal }>('chat:artifact-edit-proposed'),
  onAsyncEvent: event<Fields>('async-event:received'),
};
