// A prompt between Enter and the answer to its request. It stays in the draft until a turn starts, and since that
// turn may be somebody else's, its text and files are kept here until the answer tells.

import type { ComposerDraft, Message } from '#bridge';
import { draftOf, joinParagraphs, useComposerStore } from '../drafts';

export interface PendingSend {
  /** Shown at once. The stored message has another id, and takes its place with the next reading. */
  message: Message;
  content: string;
  /** What the composer held. Absent when the prompt comes from elsewhere. */
  draft?: ComposerDraft;
  /** A turn has started in the task since. */
  started: boolean;
}

/** By task id. */
export const pendingSends = new Map<string, PendingSend>();

/** The task's send that has seen no turn start yet. */
export function waitingSend(taskId: string): PendingSend | undefined {
  const send = pendingSends.get(taskId);
  return send?.started ? undefined : send;
}

/** What was typed on, and an attachment that has changed since, stay. */
export function takeFromDraft(taskId: string, sent: ComposerDraft): void {
  const { text, attachments } = draftOf(taskId);
  const kept = attachments.filter((attachment) => !sent.attachments.includes(attachment));
  const part = {
    ...(sent.text !== '' && text.startsWith(sent.text) && { text: text.slice(sent.text.length) }),
    ...(kept.length < attachments.length && { attachments: kept }),
  };
  if (Object.keys(part).length > 0) useComposerStore.getState().patch(taskId, part);
}

/** Puts a refused prompt in front of whatever the draft holds now. */
export function returnToDraft(taskId: string, { draft: sent, started }: PendingSend): void {
  if (!sent) return;
  const { text, attachments } = draftOf(taskId);
  const isStillThere = !started && text.includes(sent.text);
  const missing = sent.attachments.filter(({ clientId }) => !attachments.some((held) => held.clientId === clientId));
  if (isStillThere && missing.length === 0) return;
  useComposerStore.getState().patch(taskId, {
    text: isStillThere ? text : joinParagraphs(sent.text, text),
    attachments: [...missing, ...attachments],
  });
}
