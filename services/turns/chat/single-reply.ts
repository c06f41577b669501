import { randomUUID } from 'node:crypto';
import type { Conversation } from '#bridge';
import { saveMessage } from '#services/conversations';
import { chatOnce, resolveModel } from '#services/providers';
import { toAcceptableMessages } from '../context/acceptable-messages';
import { buildApiMessagesFromStoredMessages } from '../context/api-messages';
import { readHistory } from '../context/history';
import { buildSystemPrompt } from '../context/system-prompt';
import { readMemoryBlocks } from './prepare-turn';

/**
 * Continues a stored task with one completion, for the command line. That is no turn: it has no tools, hooks or
 * pushed events, and compresses nothing. `output` is the reply as the model gave it.
 */
export async function addSingleReply(task: Conversation): Promise<{ messageId: string; output: string }> {
  const { id: conversationId, model } = task;
  if (task.messageCount === 0) throw new Error('conversation has no messages to continue');

  const descriptor = resolveModel(model);
  const systemPrompt = buildSystemPrompt({ modelId: model, ...readMemoryBlocks() });
  const history = readHistory(conversationId, descriptor);
  const messages = toAcceptableMessages(buildApiMessagesFromStoredMessages(systemPrompt, history, model), {
    provider: descriptor.provider,
    sendsTools: false,
  });

  const audit = { correlationId: randomUUID(), conversationId, purpose: 'main', role: 'headless' } as const;
  const { content, reasoning } = await chatOnce(messages, model, undefined, audit);
  const saved = saveMessage({ id: randomUUID(), conversationId, role: 'assistant', content, model, reasoning });
  return { messageId: saved.id, output: content };
}
