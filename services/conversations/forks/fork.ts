/*
 * Makes a new conversation that descends from an existing one and, if a seed was chosen, opens it
 * with that text. The request is normalized first, then the source and the seed are looked up, and
 * both must succeed before anything is created. The id of the new conversation then serves the
 * attachment copy, the seed turn, the title and the event.
 */
import type { Conversation, ForkRequest, SeedBlob } from '#bridge';
import { cutText } from '#services/base';
import { recordEvent } from '#services/event-log';
import { getActiveWorkspace } from '#services/settings';
import { createConversation, getConversation } from '../store/conversations';
import { findMessage } from '../store/messages';
import { updateConversationTitle } from '../store/setters';
import { type ForkParams, sanitizeForkParams } from './request';
import { forkCollections } from './seed-document';
import { saveSeedTurn } from './seed-turn';

const PREVIEW_CHARS = 240;

/** Starts a new task from a passage of another. A request that is refused writes nothing. */
export function forkConversation(request: ForkRequest | string): { conversationId: string } {
  const params = sanitizeForkParams(request);
  const { sourceConversationId, sourceMessageId, seedKind, workspaceMode, includeRagAttachments } = params;
  const source = getConversation(sourceConversationId);
  if (!source) throw new Error('source not found');
  // Must stay ahead of createConversation: a source message that is not found throws here, while
  // there is no half-made fork to leave behind.
  const seed = resolveSeedContent(params);
  // Counts UTF-8 bytes, not characters, so "é" adds 2. Without a seed it is 0.
  const seedBytes = Buffer.byteLength(seed ?? '');
  const contentPreview = seed ? cutText(seed, PREVIEW_CHARS) : undefined;
  const seedBlob: SeedBlob = { sourceConversationId, sourceMessageId, kind: seedKind, seedBytes, contentPreview };

  const { id } = createConversation(source.model, {
    // A worktree is under the policies of its project's folder, and the open folder is not.
    kind: workspaceMode === 'inherit' ? source.kind : 'local',
    worktreePath: workingDirectory(params, source),
    projectId: source.projectId,
    forkedFromId: source.id,
    forkedFromMessageId: sourceMessageId,
    seedSourceKind: seedKind,
    seedBlob: seedKind === 'none' ? null : seedBlob,
  });
  const copiedAttachmentCount = includeRagAttachments ? forkCollections.get().copyAttachments(source.id, id) : 0;
  // An undefined or empty seed saves no message, so the fork then starts without a seed turn.
  if (seed) saveSeedTurn(id, params, seed);
  updateConversationTitle(id, params.titleOverride ?? `${source.title} (fork)`);
  recordEvent({
    type: 'conversation.forked',
    actorKind: 'user',
    conversationId: id,
    entityKind: 'conversation',
    entityId: id,
    payload: {
      sourceConversationId,
      sourceMessageId,
      seedKind,
      seedBytes,
      workspaceMode,
      includeRagAttachments,
      copiedAttachmentCount,
    },
  });
  return { conversationId: id };
}

/**
 * Text sent with the request wins over the stored message, which is read only when no text came. A
 * kind that gets here without a message id yields no seed and no error.
 */
function resolveSeedContent(params: ForkParams): string | undefined {
  if (params.seedKind === 'none') return undefined;
  if (params.seedContent) return params.seedContent;
  // sanitizeForkParams has refused a transcript range that has neither text, so seedBlobJson is
  // set here.
  if (params.seedKind === 'transcript-range') return params.seedBlobJson;
  if (!params.sourceMessageId) return undefined;
  const message = findMessage(params.sourceConversationId, params.sourceMessageId);
  if (!message) throw new Error('source message not found');
  return message.content;
}

/**
 * The path is null unless the mode is 'inherit' or 'current'.
 */
function workingDirectory({ workspaceMode }: ForkParams, source: Conversation): string | null {
  if (workspaceMode === 'inherit') return source.worktreePath;
  return workspaceMode === 'current' ? getActiveWorkspace() : null;
}
