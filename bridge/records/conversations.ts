import type { VisualizationState } from './artifacts';
import type { TaskEvent } from './common';
import type { ApiToolCall } from './completions';

export const SEED_KINDS = ['none', 'message', 'block', 'transcript-range', 'custom'] as const;
export type SeedKind = (typeof SEED_KINDS)[number];

/** Where a fork works: in its source's folder, in the active workspace, or in no folder of its own. */
export const WORKSPACE_MODES = ['inherit', 'current', 'none'] as const;
type WorkspaceMode = (typeof WORKSPACE_MODES)[number];

/** The title that a task reads back with until it has one. */
export const UNTITLED_CONVERSATION = 'New conversation';

/** What the interface calls a task. */
export interface Conversation {
  id: string;
  /** Null only in the answer to its creation: an untitled task reads back as "New conversation". */
  title: string | null;
  model: string;
  createdAt: number;
  updatedAt: number;
  /** Of all roles, compressed messages included. */
  messageCount: number;
  kind: 'local' | 'worktree';
  /** The task's git worktree, or the folder chosen when it was forked. */
  worktreePath: string | null;
  projectId: string | null;
  archived: boolean;
  pinnedAt: number | null;
  closedAt: number | null;
  forkedFromId: string | null;
  forkedFromMessageId: string | null;
  forkedFromTurnId: string | null;
  /** Text when what is stored is not JSON. */
  seedBlob: SeedBlob | string | null;
  seedSourceKind: SeedKind;
}

export type ConversationCreateOptions = Partial<
  Pick<
    Conversation,
    | 'kind'
    | 'worktreePath'
    | 'projectId'
    | 'forkedFromId'
    | 'forkedFromMessageId'
    | 'forkedFromTurnId'
    | 'seedBlob'
    | 'seedSourceKind'
  >
>;

export type MessageRole = 'user' | 'assistant' | 'system' | 'tool';

export interface Message {
  id: string;
  conversationId: string;
  role: MessageRole;
  content: string;
  /** The reply as the model wrote it, when tool markup in it was turned into code blocks. */
  contentRaw?: string;
  /** Never earlier than that of the message saved before it. */
  timestamp: number;
  model?: string;
  /** The call that a tool message answers. */
  toolCallId?: string;
  toolCalls?: ApiToolCall[];
  /** An earlier version of a reply. Stored, but not read back with the transcript. */
  draft?: string;
  reasoning?: string;
  documents?: MessageDocument[];
  artifacts?: VisualizationState[];
  /** "system" marks a notice that the back end wrote. */
  stage?: 'planner' | 'reviewer' | 'composer' | 'system';
  proofStatus?: 'trusted' | 'untrusted' | 'blocked' | 'waived';
  /** The summary that stands for this message in the model's context. */
  compressedInto?: string;
}

/** A document that a model made during a turn. */
export interface MessageDocument {
  id: string;
  name: string;
  mimeType: string;
  content: string;
  sizeBytes: number;
  createdAt: number;
  /** The artifact that mirrors the document, once its message is saved. */
  artifactId?: string;
  revision?: number;
}

/** The last `limit` messages of a task, or the last that stand before the one with the id `before`. */
export interface MessagePage {
  limit: number;
  before?: string;
}

export interface DocumentCreatedEvent extends TaskEvent {
  document: MessageDocument;
}

export type SessionTab = 'recent' | 'pinned' | 'archived';

export interface SessionFilter {
  tab?: SessionTab;
  /** Null selects the tasks without a project; absent, those of every project. */
  projectId?: string | null;
}

export interface SessionListOptions extends SessionFilter {
  limit?: number;
  offset?: number;
  query?: string;
}

export interface SessionSearchHit {
  conversationId: string;
  /** "conversation" is a match in the title. */
  source: 'conversation' | 'message';
  messageId: string | null;
  /** Unescaped text with each matched term between U+0001 and U+0002; empty for a title. */
  snippet: string;
  /** Lower is better. */
  rank: number;
}

export const ATTACHMENT_KINDS = ['text', 'image', 'pdf', 'binary', 'rag-pending'] as const;

export interface ComposerAttachment {
  clientId: string;
  name: string;
  kind: (typeof ATTACHMENT_KINDS)[number];
  /** The text of a text file or PDF, or an image's data URL; otherwise empty. */
  content: string;
  previewText: string;
  mimeType: string;
  size: number;
  sourcePath?: string;
  /** Why the file cannot be sent. */
  error?: string;
  ragPhase?: 'queued' | 'loading' | 'chunking' | 'embedding' | 'ready' | 'error';
  /** From 0 to 1. */
  ragProgress?: number;
  ragChunkCount?: number;
  /** The job that indexes a "rag-pending" file, the task's collection that it goes into, and its document there. */
  ingestJobId?: string;
  collectionId?: string;
  documentId?: string;
}

/** What was typed and attached in a composer, and not sent yet. */
export interface ComposerDraft {
  text: string;
  attachments: ComposerAttachment[];
}

export interface ForkRequest {
  sourceConversationId: string;
  sourceMessageId?: string;
  /** "none" when absent. */
  seedKind?: SeedKind;
  seedContent?: string;
  /** The seed of a "transcript-range" fork that has no `seedContent`. */
  seedBlobJson?: string;
  /** On unless false. */
  includeRagAttachments?: boolean;
  /** "current" when absent. */
  workspaceMode?: WorkspaceMode;
  titleOverride?: string;
}

/** What a fork remembers of the passage it was seeded with. */
export interface SeedBlob {
  sourceConversationId: string;
  sourceMessageId?: string;
  kind: SeedKind;
  seedBytes: number;
  contentPreview?: string;
}
