/*
 * Connects the bridge's conversation and session calls to the functions that carry them out. Many
 * are passed on directly, while the small wrappers add what those functions are not given
 * otherwise: a search cap, errors for a missing task or id, and a fresh message id. Deletion
 * reaches a running turn through the runningTurns slot, which whoever runs turns has to fill.
 */
import { randomUUID } from 'node:crypto';
import { conversation, sessions } from '#bridge';
import { asPositiveInt, asString, handle, messageOr, slot } from '#services/base';
import { readComposerDraft, writeComposerDraft } from '../drafts/drafts';
import { forkConversation } from '../forks/fork';
import { listSessions, searchSessions } from '../search/sessions';
import {
  createConversation,
  getConversation,
  listChangedConversations,
  listConversationLineage,
  listConversations,
} from '../store/conversations';
import { deleteConversation } from '../store/delete-conversation';
import { getMessagePage, getMessages } from '../store/messages';
import { saveMessage } from '../store/save-message';
import {
  setConversationArchived,
  setConversationPinned,
  updateConversationModel,
  updateConversationTitle,
} from '../store/setters';
import { compactConversation } from './compact';

const MAX_SEARCH_HITS = 200;

/** `stop` aborts the task's running turn, if it has one, and waits for it to end. */
export const runningTurns = slot<{ stop(conversationId: string): Promise<void> }>('runningTurns', {
  // Until the slot is filled, deletion has nothing to wait for and goes straight on.
  stop: async () => {},
});

export function registerConversationHandlers(): void {
  handle(conversation.list, listConversations);
  handle(conversation.listChanged, listChangedConversations);
  handle(sessions.list, listSessions);
  handle(sessions.archive, setConversationArchived);
  handle(sessions.setPinned, setConversationPinned);
  handle(sessions.search, (query, limit?, filter?) => {
    // A limit that is no positive number is passed on as undefined, which leaves the default to
    // searchSessions. Otherwise 20 stays 20 and 500 becomes 200.
    const hits = asPositiveInt(limit);
    return searchSessions(query, hits ? Math.min(hits, MAX_SEARCH_HITS) : undefined, filter);
  });
  handle(conversation.get, (id) => {
    const found = getConversation(id);
    if (!found) throw new Error('Conversation not found');
    return found;
  });
  handle(conversation.create, createConversation);
  // String puts the error's name in front of its message, so callers of the two draft requests see
  // "Error: ..." where conversation.get answers the bare message.
  handle(conversation.getDraft, readComposerDraft, String);
  handle(conversation.setDraft, writeComposerDraft, String);
  handle(conversation.delete, async (id) => {
    // Without an id, the clean-ups would remove what belongs to no task, such as the global plan and goals.
    if (!asString(id)) return;
    // A turn that is being stopped may still save a message, so its end is awaited before the rows
    // go. If stop rejects, nothing is deleted.
    await runningTurns.get().stop(id);
    deleteConversation(id);
  });
  handle(conversation.updateTitle, updateConversationTitle);
  // Without a page the caller gets the whole transcript.
  handle(conversation.getMessages, (id, page?) => (page ? getMessagePage(id, page) : getMessages(id)));
  handle(conversation.appendSystem, (conversationId, content) =>
    saveMessage({ id: randomUUID(), conversationId, role: 'system', content }),
  );
  handle(conversation.setModel, updateConversationModel);
  handle(conversation.fork, forkConversation);
  handle(conversation.lineage, (conversationId) => {
    if (!asString(conversationId)) throw new Error('conversationId is required');
    return listConversationLineage(conversationId);
  });
  handle(conversation.compact, compactConversation, messageOr('compact failed'));
}
