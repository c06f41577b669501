import type { Message } from '#bridge';
import { type ApiMessage, chatOnce } from '#services/providers';
import { getConversation } from '../store/conversations';
import { getMessages } from '../store/messages';
import { assertNoRunningTurn, isCompactionSummary, replaceMessagesWithSummary } from '../store/replace-messages';

const MIN_MESSAGES = 4;

const INSTRUCTION =
  'You are a summarizer. Produce a concise context-preservation summary (≤300 words) of the following ' +
  'conversation. Preserve specific decisions, file paths, code snippets, and unresolved questions. Output Markdown.';

/** Comes last: after a reply of its own a model has nothing to answer, and some providers refuse the request. */
const CLOSING_REQUEST: ApiMessage = { role: 'user', content: 'Write that summary of our conversation now.' };

/** Replaces the transcript with its model's summary of it. */
export async function compactConversation(id: string): Promise<{ summary: string }> {
  const conversation = getConversation(id);
  if (!conversation) throw new Error('conversation not found');
  assertNoRunningTurn(id);
  const messages = getMessages(id);
  if (messages.length < MIN_MESSAGES) throw new Error('Conversation is too short to compact.');

  const request: ApiMessage[] = [
    { role: 'system', content: INSTRUCTION },
    ...alternating([...messages.flatMap(toSummarise), CLOSING_REQUEST]),
  ];
  const { content: summary } = await chatOnce(request, conversation.model);
  if (!summary.trim()) throw new Error('Summarizer returned empty output.');
  replaceMessagesWithSummary(id, messages, summary);
  return { summary };
}

function toSummarise(message: Message): ApiMessage[] {
  const { role, content } = message;
  // An earlier summary is all that is left of what it replaced. Some models take only one system message.
  if (isCompactionSummary(message)) return [{ role: 'user', content }];
  // A reply that only calls tools has no text, and providers refuse an empty one.
  return role === 'user' || (role === 'assistant' && content.trim()) ? [{ role, content }] : [];
}

/** Some providers refuse two messages of one role in a row. */
function alternating(messages: ApiMessage[]): ApiMessage[] {
  const joined: ApiMessage[] = [];
  for (const message of messages) {
    const previous = joined.at(-1);
    if (previous?.role === message.role) previous.content += `\n\n${message.content}`;
    else joined.push(message);
  }
  return joined;
}
