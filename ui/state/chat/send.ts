import { type ComposerDraft, type InputItem, type Message, TURN_ALREADY_ACTIVE, USER_INTERRUPT } from '#bridge';
import { composerOwnerKey, type DraftOwner, useComposerStore } from '../drafts';
import { useModelStore } from '../models';
import { request } from '../request';
import { toast } from '../toasts';
import { buildCanonicalFollowUpInput, displayInput } from './input';
import { type PendingSend, pendingSends, returnToDraft, takeFromDraft } from './pending-sends';
import { NO_STREAM, type Slice } from './record';
import type { ChatStore } from './store';
import { giveFirstTitle } from './titles';

export interface SendActions {
  /**
   * Starts a turn in the selected task, or in a new one, and resolves when that has ended. It does nothing while the
   * task is running. Only a prompt `fromComposer` takes the draft's attachments along and empties the draft.
   */
  sendMessage(content: string, activeSkillIds?: string[], options?: { fromComposer?: boolean }): Promise<void>;
  /** Stops the selected task's turn, or its send that has none yet. The end arrives as events. */
  cancelStream(): void;
}

/** The composers whose send is still making its task, and so is not pending yet. */
const submittingOwners = new Set<DraftOwner>();

export const sendSlice: Slice<SendActions> = (set, get) => {
  const isSelected = (taskId: string) => get().activeConversationId === taskId;

  async function createTask(): Promise<string> {
    submittingOwners.add(null);
    const taskId = await get().createConversationFromDraft((id) => submittingOwners.add(id));
    submittingOwners.clear();
    return taskId;
  }

  function show(send: PendingSend): void {
    const { message } = send;
    pendingSends.set(message.conversationId, send);
    if (!isSelected(message.conversationId)) return;
    set({
      ...NO_STREAM,
      messages: [...get().messages, message],
      isStreaming: true,
      streamStartedAt: message.timestamp,
      runPhase: 'understanding',
    });
  }

  async function fail(send: PendingSend, error: string): Promise<void> {
    const { conversationId, id } = send.message;
    reportChatError(error || 'Message failed');
    if (send.started && error !== TURN_ALREADY_ACTIVE && (await wasStored(send.message))) return;
    returnToDraft(conversationId, send);
    if (isSelected(conversationId)) set({ messages: get().messages.filter((message) => message.id !== id) });
  }

  return {
    async sendMessage(content, activeSkillIds, { fromComposer = false } = {}) {
      const { activeConversationId: owner, activeModel: model, isStreaming } = get();
      if (isStreaming || submittingOwners.has(owner)) return;
      const draft = fromComposer ? heldDraft(owner, content) : undefined;
      const conversationId = owner ?? (await createTask());
      const input = conversationId && sendableInput(content, draft, model);
      if (!input) return;

      const message: Message = {
        id: crypto.randomUUID(),
        role: 'user',
        content: displayInput(input),
        timestamp: Date.now(),
        conversationId,
        model,
      };
      const send = { message, content, draft, started: false };
      show(send);
      const answer = await request(window.api.chat.send({ conversationId, model, content, input, activeSkillIds }));

      if (pendingSends.get(conversationId) === send) pendingSends.delete(conversationId);
      if (!answer.success) await fail(send, answer.error);
      else if (!send.started) noteTurnStart(send, get);
      get().streamError({ conversationId });
    },

    cancelStream() {
      const { activeConversationId: conversationId, activeTurn } = get();
      if (!conversationId) return;
      if (activeTurn) void request(window.api.turn.interrupt({ conversationId, expectedTurnId: activeTurn.turnId }));
      else void request(window.api.chat.cancel(conversationId));
    },
  };
};

/** A turn has started in the send's task. This is the moment at which the composer empties. */
export function noteTurnStart(send: PendingSend, get: () => ChatStore): void {
  const { conversationId, id } = send.message;
  if (!get().messages.some((message) => message.id === id)) void get().reloadMessages(conversationId);
  if (send.started) return;
  send.started = true;
  if (send.draft) takeFromDraft(conversationId, send.draft);
  void giveFirstTitle(conversationId, send.content, get().loadConversations);
}

/**
 * A turn's start does not tell whose it is, but a prompt is stored just before its own, at most trimmed and without
 * a routing prefix. When the messages cannot be read the answer is no: a prompt that comes back needlessly is not
 * lost.
 */
export async function wasStored(sent: Message): Promise<boolean> {
  const answer = await request(window.api.conversation.getMessages(sent.conversationId));
  const isSent = ({ role, timestamp, content }: Message) =>
    role === 'user' &&
    timestamp >= sent.timestamp &&
    sent.content.trimEnd().endsWith(content.trimEnd().replaceAll('[Local image: ', '[Image: '));
  return answer.success && answer.data.some(isSent);
}

/** Stop is no failure. */
export function reportChatError(error: string): void {
  if (error !== USER_INTERRUPT) toast.error(error);
}

function heldDraft(owner: DraftOwner, content: string): ComposerDraft {
  const { text = content, attachments = [] } = useComposerStore.getState().drafts[composerOwnerKey(owner)] ?? {};
  return { text, attachments };
}

/** Tells the user why, when the prompt cannot go to this model. */
function sendableInput(content: string, draft: ComposerDraft | undefined, modelId: string): InputItem[] | undefined {
  try {
    const input = buildCanonicalFollowUpInput(content, draft?.attachments ?? []);
    const model = useModelStore.getState().models.find(({ id }) => id === modelId);
    if (model?.supportsVision || input.every(({ type }) => type === 'text')) return input;
    toast.error(
      `${model?.name || modelId} does not support images. Choose a vision model or remove the images; your draft is retained.`,
    );
  } catch (error) {
    toast.error(String(error));
  }
}
