// What a turn leaves in the transcript when it ends without its answer.

import type { Message } from '#bridge';
import { errorMessage } from '#services/base';
import { getEffectiveMessages } from '#services/conversations';
import type { TurnRuntime } from '../ledger/runtime';
import { emitDone } from '../rounds/events';
import { saveTurnMessage, takeAttachments } from '../rounds/turn';

/**
 * Anchored at both ends, so "Request was aborted." matches, but a longer message that only
 * mentions an abort does not.
 */
const ABORT_MESSAGE = /^(the operation was aborted|request (was )?aborted( by user)?)\.?$/i;

/**
 * An aborted signal decides by itself, whatever the error is; an abort error counts as cancelled
 * even if the signal was never aborted.
 */
export function endStatusOf(runtime: TurnRuntime, error: unknown): 'cancelled' | 'failed' {
  return runtime.signal.aborted || isUserAbortError(error) ? 'cancelled' : 'failed';
}

function isUserAbortError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  // An error with neither name still counts when its whole message says that the request was
  // aborted.
  return ['AbortError', 'APIUserAbortError'].includes(error.name) || ABORT_MESSAGE.test(error.message.trim());
}

/** Without it, the user's message would stand there with nothing after it. */
export function leaveGhostReplyNotice(runtime: TurnRuntime, error: unknown): void {
  // The turn has already failed, so trouble with reading or saving here is only logged and cannot
  // take the place of the first error.
  try {
    if (!turnEndedGhosted(getEffectiveMessages(runtime.conversationId))) return;
    const content = buildGhostReplyNotice(errorMessage(error));
    emitDone(saveTurnMessage(runtime, { role: 'system', content, model: 'oskavel-safety-net', stage: 'system' }));
  } catch (failure) {
    console.error('[chat] headless ghost-reply guard failed:', failure);
  }
}

function turnEndedGhosted(messages: Message[]): boolean {
  // Tool results and planner messages do not count as a reply: user, then tool, is still
  // unanswered. A saved notice has the role system and becomes the last word, so a second call
  // adds nothing. An empty transcript gives false.
  const lastWord = messages.findLast(({ role, stage }) => role !== 'tool' && stage !== 'planner');
  return lastWord?.role === 'user';
}

function buildGhostReplyNotice(detail: string): string {
  return [
    `This turn failed before a reply could be generated: ${detail.trim() || 'unknown error'}`,
    'Your message is preserved above — sending it again will retry from scratch. If this keeps happening, check Settings → API Keys and the model selection.',
  ].join('\n\n');
}

/** Documents and charts wait for the turn's answer. When none comes, they get a message of their own. */
export function keepFinishedWork(runtime: TurnRuntime, model: string): void {
  // Takes the attachments off the turn before saving.
  const attachments = takeAttachments(runtime);
  // With neither documents nor artifacts, no message is left behind.
  if (!attachments.documents && !attachments.artifacts) return;
  try {
    const content = '_[turn ended before its answer]_';
    emitDone(saveTurnMessage(runtime, { role: 'assistant', content, model, ...attachments }));
  } catch (failure) {
    console.error("[chat] failed to keep the turn's documents:", failure);
  }
}
