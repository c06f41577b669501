import { errorMessage } from '#services/base';
import { getConversation } from '#services/conversations';
import { addSingleReply } from '#services/turns';
import type { HeadlessOptions } from './arguments';
import type { HeadlessResult } from './result';

/** Never rejects. */
export async function runHeadless({ conversationId, automationId }: HeadlessOptions): Promise<HeadlessResult> {
  try {
    if (conversationId) return await runConversationTurn(conversationId);
    if (automationId) return await runAutomationOnce(automationId);
    throw new Error('missing headless target');
  } catch (error) {
    return { success: false, error: errorMessage(error) };
  }
}

async function runConversationTurn(conversationId: string): Promise<HeadlessResult> {
  const task = getConversation(conversationId);
  if (!task) throw new Error('conversation not found');
  const start = performance.now();
  const { messageId, output } = await addSingleReply(task);
  const durationMs = Math.round(performance.now() - start);
  return { success: true, mode: 'conversation', conversationId, messageId, model: task.model, output, durationMs };
}

/** Automations are not built yet, so there is none to find. */
async function runAutomationOnce(_automationId: string): Promise<HeadlessResult> {
  throw new Error('automation not found');
}
