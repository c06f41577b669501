/*
 * Runs the one target that the options name and answers with a result, whatever happens. Each of
 * the two helpers looks its target up, throws if there is none, times the work and describes the
 * success; what they throw becomes a failed result in one place.
 */
import { errorMessage } from '#services/base';
import { getConversation } from '#services/conversations';
import { getAutomation, runAutomation } from '#services/loops';
import { addSingleReply } from '#services/turns';
import type { HeadlessOptions } from './arguments';
import type { HeadlessResult } from './result';

/** Never rejects. */
export async function runHeadless({ conversationId, automationId }: HeadlessOptions): Promise<HeadlessResult> {
  try {
    // The await has to stay: a promise returned without it would reject past the catch below.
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
  // The time covers the reply alone, not the lookup. This clock does not jump when the system's
  // time is set.
  const start = performance.now();
  const { messageId, output } = await addSingleReply(task);
  const durationMs = Math.round(performance.now() - start);
  return { success: true, mode: 'conversation', conversationId, messageId, model: task.model, output, durationMs };
}

async function runAutomationOnce(automationId: string): Promise<HeadlessResult> {
  // Read before the run as well, so that the label is still known if the entry is gone afterwards.
  const before = getAutomation(automationId);
  if (!before) throw new Error('automation not found');
  const start = performance.now();
  const { status } = await runAutomation(automationId);
  const durationMs = Math.round(performance.now() - start);
  // The open program may have deleted it meanwhile.
  const { label, lastResult } = getAutomation(automationId) ?? { label: before.label, lastResult: null };
  // A run that ended as failed is thrown, so that it reaches the caller as an error with its last
  // result as the text.
  if (status === 'failed') throw new Error(lastResult ?? '[error] unknown');
  return { success: true, mode: 'automation', automationId, label, lastResult, durationMs };
}
