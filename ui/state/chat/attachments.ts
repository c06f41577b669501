// The files of a draft. They live in the drafts store; the chat record only mirrors those of the selected task.

import type { ComposerAttachment, IngestProgress } from '#bridge';
import { type DraftOwner, draftOf, draftOwners, useComposerStore } from '../drafts';
import { request } from '../request';
import { toast } from '../toasts';
import { discardIndexedFile } from './indexed-files';
import type { Slice } from './record';

/** A file as its producer hands it in. */
type NewAttachment = Omit<ComposerAttachment, 'clientId'> & { clientId?: string };

/** The owner is the selected task unless one is given. Whoever waits for a file fixes its owner beforehand. */
export interface AttachmentActions {
  /** A file too large for a prompt is indexed in the background, for which the new-task screen becomes a task. */
  addAttachments(files: NewAttachment[], owner?: DraftOwner): void;
  /** By its place in `pendingAttachments`. */
  removeAttachment(index: number): void;
  /** True before a producer reads its files, false afterwards. */
  setAttachmentsProcessing(active: boolean, owner?: DraftOwner): void;
  _updateRagAttachmentProgress(progress: Omit<IngestProgress, 'displayName'>): void;
}

/** The files, by `clientId`, whose request to be indexed has not been answered. Removing its tile takes one out. */
const awaitingJob = new Set<string>();

export const attachmentSlice: Slice<AttachmentActions> = (_set, get) => {
  async function indexAll(files: ComposerAttachment[], owner: DraftOwner): Promise<void> {
    for (const { clientId } of files) awaitingJob.add(clientId);
    const taskId = owner ?? (await get().createConversationFromDraft());
    if (taskId) await Promise.all(files.map((file) => index(taskId, file)));
  }

  async function index(conversationId: string, file: ComposerAttachment): Promise<void> {
    const { clientId, name, sourcePath } = file;
    const answer = await request(
      window.api.rag.autoAttach({ conversationId, filePath: sourcePath, displayName: name }),
    );
    const isWanted = awaitingJob.delete(clientId);
    const mark = (fields: Partial<ComposerAttachment>) =>
      updateOwnerAttachments(conversationId, (attachments) =>
        attachments.map((held) => (held.clientId === clientId ? { ...held, ...fields } : held)),
      );

    if (!answer.success) {
      const error = answer.error || 'auto-attach failed';
      toast.error(`${name}: ${error}`);
      return mark({ ragPhase: 'error', error });
    }
    const job = { ingestJobId: answer.data.jobId, collectionId: answer.data.collectionId };
    if (isWanted) mark(job);
    else await discardIndexedFile(conversationId, { ...file, ...job });
  }

  return {
    addAttachments(files, owner = get().activeConversationId) {
      const added = files.map(asAttachment);
      updateOwnerAttachments(owner, (attachments) => [...attachments, ...added]);
      const toIndex: ComposerAttachment[] = [];
      for (const file of added) {
        if (file.error) toast.warning(`${file.name}: ${file.error}`);
        if (file.kind !== 'rag-pending') continue;
        if (file.sourcePath) toIndex.push(file);
        else console.warn('[chat-store] rag-pending file missing sourcePath:', file.name);
      }
      if (toIndex.length > 0) void indexAll(toIndex, owner);
    },

    removeAttachment(index) {
      const { activeConversationId: owner, pendingAttachments } = get();
      const file = pendingAttachments[index];
      if (!file) return;
      updateOwnerAttachments(owner, (attachments) => attachments.toSpliced(index, 1));
      awaitingJob.delete(file.clientId);
      if (owner) void discardIndexedFile(owner, file);
    },

    setAttachmentsProcessing: (active, owner = get().activeConversationId) =>
      useComposerStore.getState().processing(owner, active),

    _updateRagAttachmentProgress({ jobId, documentId, phase, progress, chunkCount, error }) {
      const advance = (file: ComposerAttachment): ComposerAttachment => ({
        ...file,
        documentId: documentId || file.documentId,
        ragPhase: phase,
        ragProgress: progress,
        ragChunkCount: chunkCount ?? file.ragChunkCount,
        error: error ?? file.error,
      });
      for (const owner of draftOwners()) {
        const files = draftOf(owner).attachments;
        const fed = files.find((file) => file.ingestJobId === jobId);
        if (!fed) continue;
        const attachments = files.map((file) => (file.ingestJobId === jobId ? advance(file) : file));
        // Storing sends all of the draft's files, pictures included. A new phase is worth that, a percentage is not.
        if (fed.ragPhase === phase) useComposerStore.getState().show(owner, attachments);
        else useComposerStore.getState().patch(owner, { attachments });
      }
    },
  };
};

/** A change that leaves every attachment in its place is not stored. */
function updateOwnerAttachments(
  owner: DraftOwner,
  change: (attachments: ComposerAttachment[]) => ComposerAttachment[],
): void {
  const before = draftOf(owner).attachments;
  const attachments = change(before);
  if (attachments.length === before.length && attachments.every((file, index) => file === before[index])) return;
  useComposerStore.getState().patch(owner, { attachments });
}

function asAttachment(file: NewAttachment): ComposerAttachment {
  const attachment = { ...file, clientId: file.clientId || crypto.randomUUID() };
  const isUnqueued = file.kind === 'rag-pending' && !file.ragPhase;
  return isUnqueued ? { ...attachment, ragPhase: 'queued', ragProgress: 0 } : attachment;
}
