/*
 * Stores one chat message together with all that depends on it. An assistant's reply is first
 * cleaned of inline reasoning and tool tags. Then the row, the artifact links, the document
 * mirrors, the conversation's time and the index row are written in one transaction, and the
 * message is read back as the result.
 */
import type { Message } from '#bridge';
import { type Db, prepared, transaction, withWriteRetry } from '#services/db';
import { mirrorMessageDocumentArtifact } from '../artifacts/mirrors';
import { getArtifact } from '../artifacts/read';
import { linkArtifactToMessage } from '../artifacts/store';
import { withOwnArtifact } from './documents';
import { splitInlineReasoningWithDraft } from './inline-reasoning';
import { findMessage } from './messages';
import { sanitizePseudoTags } from './pseudo-tags';
import { ftsInsertMessage } from './session-index';
import { touchConversation } from './setters';

export type NewMessage = Omit<Message, 'timestamp' | 'contentRaw' | 'compressedInto'>;

type CleanMessage = NewMessage & Pick<Message, 'contentRaw'>;

// No message is stamped earlier than the task's newest: when the clock steps back, a tool's result
// would otherwise sort before its call.
const INSERT_SQL = `
  INSERT INTO messages (
    id, conversation_id, role, content, content_raw, model, tool_call_id, tool_calls, draft, reasoning,
    documents, artifacts, stage, proof_status, created_at
  ) VALUES (
    @id, @conversationId, @role, @content, @contentRaw, @model, @toolCallId, @toolCalls, @draft, @reasoning,
    @documents, @artifacts, @stage, @proofStatus,
    max(@now, coalesce((SELECT max(created_at) FROM messages WHERE conversation_id = @conversationId), 0))
  )`;

/** Saves the message with its index row and its artifacts, or none of them. It joins the caller's transaction. */
export function saveMessage(input: NewMessage): Message {
  const message = input.role === 'assistant' ? cleanReply(input) : { ...input, contentRaw: undefined };
  const saved = withWriteRetry(() => transaction((db) => writeMessage(db, message)), {
    label: 'conversation-store.saveMessage',
  });
  // The caller's draft is put on the result whether or not the message that was read back has it.
  return input.draft ? { ...saved, draft: input.draft } : saved;
}

function cleanReply(reply: NewMessage): CleanMessage {
  const { content, reasoning } = splitInlineReasoningWithDraft(reply.content, reply.reasoning, reply.draft);
  // A reply with tool calls keeps its tags as they are. The raw content is set only when the tags
  // were rewritten, and it lacks the reasoning that was split off before.
  const sanitized = reply.toolCalls?.length ? content : sanitizePseudoTags(content);
  return { ...reply, content: sanitized, reasoning, contentRaw: sanitized === content ? undefined : content };
}

function writeMessage(db: Db, message: CleanMessage): Message {
  const { id, conversationId, role, content, documents = [], artifacts = [] } = message;
  prepared(db, INSERT_SQL).run({
    id,
    conversationId,
    role,
    content,
    contentRaw: message.contentRaw,
    model: message.model || null,
    toolCallId: message.toolCallId || null,
    toolCalls: listJson(message.toolCalls),
    draft: message.draft || null,
    reasoning: message.reasoning || null,
    documents: listJson(documents.map((document) => withOwnArtifact(conversationId, id, document))),
    artifacts: listJson(artifacts),
    stage: message.stage || null,
    proofStatus: message.proofStatus || null,
    now: Date.now(),
  });
  for (const { status, artifactId } of artifacts) {
    if (status !== 'ready' || !artifactId) continue;
    // Two tasks may update one chart that had no owner. The first keeps it; the other's answer is saved without the link.
    const owner = getArtifact(artifactId)?.conversationId;
    if (!owner || owner === conversationId) linkArtifactToMessage(artifactId, conversationId, id);
  }
  // The mirrors get the documents as they came in, not the versions from `withOwnArtifact` that
  // the row holds.
  for (const document of documents) mirrorMessageDocumentArtifact({ conversationId, messageId: id, document });
  touchConversation(conversationId);
  // This must follow the insert: an empty index is rebuilt from the messages table, which has to
  // hold the new row by then. Other roles are left out, as they are in the rebuild.
  if (role === 'user' || role === 'assistant') ftsInsertMessage(id, conversationId, content);
  // The SQL may choose a later time than `now`, so the message is read back and not put together
  // from the input.
  return findMessage(conversationId, id) as Message;
}

/**
 * A missing list and an empty one are both stored as NULL.
 */
function listJson(list?: unknown[]): string | null {
  return list?.length ? JSON.stringify(list) : null;
}
