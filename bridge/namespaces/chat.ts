/*
 * Declares the requests that send, cancel and title a chat, and the events that report a reply's
 * progress. `send` answers through its promise, while text, tool calls, phases and errors arrive
 * as events on channels of their own. Six of these events can also be heard for one task through
 * `subscribe`, which compares the payload's `conversationId`.
 */
import { event, request } from '../declare';
import type { ArtifactEditProposal, VisualizationState } from '../records/artifacts';
import type {
  ChatChunkEvent,
  ChatDoneEvent,
  ChatErrorEvent,
  ChatPhaseEvent,
  ChatRoundCompleteEvent,
  ChatSendRequest,
  ChatSendResult,
  ChatUserMessageEvent,
} from '../records/chat';
import type { TaskEvent } from '../records/common';
import type { StreamVitals } from '../records/completions';
import type { DocumentCreatedEvent } from '../records/conversations';
import type { AsyncEventNotice } from '../records/notices';
import type { ToolCallEvent, ToolCallResultEvent } from '../records/tools';
import type { InterruptResult, TurnSettledEvent, TurnStartedEvent } from '../records/turns';

/**
 * `TASK_EVENTS` in the api refers to members here by name, so renaming one means changing both.
 * `onChunk` and `onReasoning` share a payload type, and only the channel tells them apart. A
 * listener set directly on an event hears it for all tasks and must check the id itself.
 */
export const chat = {
  send: request<[request: ChatSendRequest], ChatSendResult>('chat:send', 1),
  cancel: request<[conversationId: string], InterruptResult | null>('chat:cancel', 1),
  generateTitle: request<[content: string], string>('chat:generateTitle', 1),
  onChunk: event<ChatChunkEvent>('chat:chunk'),
  onReasoning: event<ChatChunkEvent>('chat:reasoning'),
  onDone: event<ChatDoneEvent>('chat:done'),
  onRoundComplete: event<ChatRoundCompleteEvent>('chat:round-complete'),
  onUserMessage: event<ChatUserMessageEvent>('chat:user-message'),
  onTurnStarted: event<TurnStartedEvent>('chat:turn-started'),
  onTurnSettled: event<TurnSettledEvent>('chat:turn-settled'),
  onError: event<ChatErrorEvent>('chat:error'),
  onToolCall: event<ToolCallEvent>('chat:tool-call'),
  onToolCallResult: event<ToolCallResultEvent>('chat:tool-call-result'),
  onPhase: event<ChatPhaseEvent>('chat:phase'),
  onStreamingVitals: event<TaskEvent & StreamVitals>('chat:streaming-vitals'),
  onDocumentCreated: event<DocumentCreatedEvent>('chat:document-created'),
  onVisualizationState: event<TaskEvent & { visualization: VisualizationState }>('chat:visualization-state'),
  onArtifactEditProposed: event<TaskEvent & { proposal: ArtifactEditProposal }>('chat:artifact-edit-proposed'),
  onAsyncEvent: event<AsyncEventNotice>('async-event:received'),
};
