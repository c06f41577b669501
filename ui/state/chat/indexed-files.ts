// All large files of a task share one collection. Taking one of them back must leave the others within the model's
// reach, and also the file itself when a prompt has already gone out with it.

import type { ComposerAttachment, RagDocument } from '#bridge';
import { draftOf } from '../drafts';
import { request } from '../request';
import { displayInput, namesIndexedFile } from './input';
import { pendingSends } from './pending-sends';

/** Undoes the indexing of a file whose tile has been removed. When something cannot be read, the rest is left. */
export async function discardIndexedFile(conversationId: string, file: ComposerAttachment): Promise<void> {
  const { rag } = window.api;
  const { collectionId, ingestJobId, documentId, sourcePath, ragPhase } = file;
  if (!collectionId) return;
  const isIndexing = ragPhase !== 'ready' && ragPhase !== 'error';
  if (isIndexing && ingestJobId) await request(rag.document.cancel(ingestJobId));

  const listed = await request(rag.document.list(collectionId));
  if (!listed.success) return;
  // The job may have ended before any progress told its document.
  const own = listed.data.find((held) => (documentId ? held.id === documentId : held.sourcePath === sourcePath));
  if (own?.status === 'ready') {
    if (await isInUse(conversationId, own, file.name)) return;
    if (!(await request(rag.document.delete(own.id))).success) return;
  }

  const othersRemain =
    listed.data.some((held) => held !== own && held.status !== 'error') ||
    draftOf(conversationId).attachments.some(({ kind, ragPhase }) => kind === 'rag-pending' && ragPhase !== 'error');
  if (!othersRemain) await request(rag.attachments.remove({ conversationId, collectionId }));
}

/** A file that was attached twice has one document, under its first name. */
async function isInUse(taskId: string, document: RagDocument, name: string): Promise<boolean> {
  if (draftOf(taskId).attachments.some(({ documentId }) => documentId === document.id)) return true;
  const [messages, followUps] = await Promise.all([
    request(window.api.conversation.getMessages(taskId)),
    request(window.api.turn.listFollowups(taskId)),
  ]);
  if (!messages.success || !followUps.success) return true;
  const prompts = [
    ...messages.data.filter(({ role }) => role === 'user').map(({ content }) => content),
    ...followUps.data.filter(({ status }) => status !== 'deleted').map(({ input }) => displayInput(input)),
    pendingSends.get(taskId)?.message.content ?? '',
  ];
  return prompts.some((prompt) => namesIndexedFile(prompt, name) || namesIndexedFile(prompt, document.displayName));
}
