import { request } from '../declare';
import type {
  ComposerDraft,
  Conversation,
  ConversationCreateOptions,
  ForkRequest,
  Message,
  MessagePage,
} from '../records/conversations';

export const conversation = {
  /** The owner null is the composer of a task that is not created yet. */
  getDraft: request<[owner: string | null], ComposerDraft>('conversation:getDraft', 1),
  setDraft: request<[owner: string | null, patch: Partial<ComposerDraft>], null>('conversation:setDraft', 2),
  list: request<[], Conversation[]>('conversation:list', 0),
  /** The tasks that have changed at or after this time, and how many tasks there are in all. */
  listChanged: request<[since: number], { changed: Conversation[]; total: number }>('conversation:listChanged', 1),
  get: request<[id: string], Conversation>('conversation:get', 1),
  create: request<[model: string, opts?: ConversationCreateOptions], Conversation>('conversation:create', 2),
  delete: request<[id: string], null>('conversation:delete', 1),
  updateTitle: request<[id: string, title: string], null>('conversation:updateTitle', 2),
  /** Oldest first. Without a page, all of them. */
  getMessages: request<[id: string, page?: MessagePage], Message[]>('conversation:getMessages', 2),
  appendSystem: request<[id: string, content: string], Message>('conversation:appendSystem', 2),
  setModel: request<[id: string, model: string], null>('conversation:setModel', 2),
  /** A bare id forks that task without a seed, in its own folder. */
  fork: request<[input: ForkRequest | string], { conversationId: string }>('conversation:fork', 1),
  lineage: request<[conversationId: string], Conversation[]>('conversation:lineage', 1),
  compact: request<[id: string], { summary: string }>('conversation:compact', 1),
};
