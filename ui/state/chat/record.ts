import type { StateCreator } from 'zustand';
import type {
  ActiveTurn,
  ArtifactEditProposal,
  ChatPhase,
  ComposerAttachment,
  Conversation,
  FollowUp,
  Message,
  MessageDocument,
  StreamVitals,
  VisualizationState,
} from '#bridge';
import type { ChatStore } from './store';
import type { ToolCallCard } from './tool-history';
import type { ConversationFollowUpState } from './turn-state';

export type RunPhase = Exclude<ChatPhase, 'done' | 'error'>;

/** One operation on an artifact, as the activity feed shows it. */
export interface ArtifactActivity {
  id: string;
  kind: 'visualization' | 'artifact-edit' | 'file-open';
  label: string;
  status: 'queued' | 'running' | 'complete' | 'error';
  detail?: string;
  error?: string;
  startedAt: number;
  finishedAt?: number;
}

/** What the current round of the model has brought so far. */
interface StreamFields {
  streamingContent: string;
  streamingReasoning: string;
  streamingDocuments: MessageDocument[];
  streamingVisualizations: VisualizationState[];
  streamingVitals: StreamVitals | null;
  /** When the running turn or its current round began. */
  streamStartedAt: number | null;
  runPhase: RunPhase | null;
}

/** What describes the selected task, and starts afresh with every other one. */
interface TaskFields extends StreamFields {
  /** Null on the new-task screen. */
  activeConversationId: string | null;
  messages: Message[];
  messagesLoading: boolean;
  messagesError: string | null;
  activeTurn: ActiveTurn | null;
  followUps: FollowUp[];
  /** A turn runs, or a send waits for its turn. */
  isStreaming: boolean;
  artifactEditProposals: ArtifactEditProposal[];
  artifactActivities: ArtifactActivity[];
  toolCalls: ToolCallCard[];
  toolHistoryLoading: boolean;
  toolHistoryError: string | null;
}

export interface ChatRecord extends TaskFields {
  /** Newest update first. */
  conversations: Conversation[];
  /** Of every task that the interface has heard of. */
  turnControlByConversation: Record<string, ConversationFollowUpState>;
  /** The model that the composer sends with. */
  activeModel: string;
  /** Both mirror the selected task's draft, and are changed only there. */
  pendingAttachments: ComposerAttachment[];
  attachmentsProcessing: boolean;
}

export const NO_STREAM: StreamFields = {
  streamingContent: '',
  streamingReasoning: '',
  streamingDocuments: [],
  streamingVisualizations: [],
  streamingVitals: null,
  streamStartedAt: null,
  runPhase: null,
};

export const NO_TASK: TaskFields = {
  ...NO_STREAM,
  activeConversationId: null,
  messages: [],
  messagesLoading: false,
  messagesError: null,
  activeTurn: null,
  followUps: [],
  isStreaming: false,
  artifactEditProposals: [],
  artifactActivities: [],
  toolCalls: [],
  toolHistoryLoading: false,
  toolHistoryError: null,
};

/** The actions of one topic. */
export type Slice<Actions> = StateCreator<ChatStore, [], [], Actions>;

/** The messages with this one at the end, unless it is there already. */
export function withMessage(messages: Message[], message: Message): Message[] {
  return messages.some(({ id }) => id === message.id) ? messages : [...messages, message];
}
