// Messages for a task whose turn is running: a steer joins that turn, a queued one starts its own afterwards.

import { type DeliveryMode, errorMessage, type FollowUp, type InputItem, type IpcResult } from '#bridge';
import { request } from '../request';
import { toast } from '../toasts';
import { buildCanonicalFollowUpInput } from './input';
import { takeFromDraft } from './pending-sends';
import type { Slice } from './record';

/** The view shows the error beside the follow-up. */
export type FollowUpOutcome = { success: true; error?: undefined } | { success: false; error: string };

/** Each acts on the selected task, and resolves once `followUps` has been read again. */
export interface FollowUpActions {
  /** The draft's attachments go along and leave the draft; its text is the caller's to clear. */
  submitFollowUp(text: string, mode: DeliveryMode, clientMessageId?: string): Promise<FollowUpOutcome>;
  /** Queues a rejected or recovered follow-up anew. */
  retryFollowUp(id: string): Promise<FollowUpOutcome>;
  updateFollowUpDraft(id: string, input: InputItem[]): Promise<FollowUpOutcome>;
  reorderQueuedFollowUps(orderedIds: string[]): Promise<FollowUpOutcome>;
  sendFollowUpNow(id: string): Promise<FollowUpOutcome>;
  deleteFollowUp(id: string): Promise<FollowUpOutcome>;
}

const refused = (error: string): FollowUpOutcome => ({ success: false, error });

export const followUpSlice: Slice<FollowUpActions> = (_set, get) => {
  // The path that the actions share. The task is fixed before the first await, so selecting
  // another one meanwhile does not redirect the request. Turn control is read again after a
  // refusal too, since the follow-ups shown may by then be out of date. The fallback serves when
  // the back end gives no error text.
  async function act(fallback: string, send: (conversationId: string) => Promise<IpcResult>): Promise<FollowUpOutcome> {
    const conversationId = get().activeConversationId;
    if (!conversationId) return refused('No active conversation.');
    const answer = await request(send(conversationId));
    await get().hydrateTurnControl(conversationId);
    return answer.success ? { success: true } : refused(answer.error || fallback);
  }

  return {
    async submitFollowUp(text, mode, clientUserMessageId = crypto.randomUUID()) {
      // Files and turn are taken once, before anything is awaited. A file attached while the
      // request runs is thus not part of what is sent.
      const { activeConversationId: taskId, pendingAttachments: attachments, activeTurn } = get();
      if (!taskId) return refused('No active conversation.');
      let input: InputItem[];
      // An error in building the input becomes a refusal, so the caller gets an outcome to show
      // and not a rejected promise.
      try {
        input = buildCanonicalFollowUpInput(text, attachments);
      } catch (error) {
        return refused(errorMessage(error) || 'Could not prepare follow-up input.');
      }
      if (input.length === 0) return refused('Add text or an attachment.');
      // A steer has to name the turn it joins, whereas a queued message can do without one.
      if (mode === 'steer' && !activeTurn) return refused('Waiting for the active turn identity. Try again.');

      const submission = submissionOf(taskId, mode, clientUserMessageId, input);
      const outcome = await act(`${mode} failed.`, () =>
        mode === 'steer'
          ? window.api.turn.steer({ ...submission, expectedTurnId: activeTurn?.turnId })
          : window.api.turn.queue(submission),
      );
      // Done only after success, so a refused follow-up keeps its files in the draft.
      if (outcome.success) takeFromDraft(taskId, { text: '', attachments });
      return outcome;
    },

    async retryFollowUp(id) {
      const followUp = get().followUps.find((held) => held.id === id);
      // An id that is no longer in the list gives undefined, which differs from both statuses and
      // is refused here as well.
      if (followUp?.status !== 'rejected' && followUp?.status !== 'recovered') {
        return refused('This recovery draft is no longer available.');
      }
      return act('Could not queue the recovery draft.', () => queueAgain(followUp));
    },

    updateFollowUpDraft: (followUpId, input) =>
      act('Could not update follow-up.', (conversationId) =>
        window.api.turn.updateFollowup({ conversationId, followUpId, input }),
      ),

    reorderQueuedFollowUps: (orderedIds) =>
      act('Could not reorder Queue.', (conversationId) =>
        window.api.turn.reorderFollowups({ conversationId, orderedIds }),
      ),

    async sendFollowUpNow(followUpId) {
      // Read before sending, so that the request names the turn that was running when the user
      // asked.
      const expectedTurnId = get().activeTurn?.turnId;
      if (!expectedTurnId) return refused('Send now requires a running turn.');
      return act('Could not send follow-up now.', (conversationId) =>
        window.api.turn.sendFollowupNow({ conversationId, followUpId, expectedTurnId }),
      );
    },

    deleteFollowUp: (followUpId) =>
      act('Could not delete follow-up.', (conversationId) =>
        window.api.turn.deleteFollowup({ conversationId, followUpId }),
      ),
  };
};

function submissionOf(
  conversationId: string,
  deliveryMode: DeliveryMode,
  clientUserMessageId: string,
  input: InputItem[],
) {
  // The constant assertion keeps the actor's type as the literal and not any string.
  const source = { actor: 'user', sourceConversationId: conversationId } as const;
  return { conversationId, deliveryMode, clientUserMessageId, ...source, input };
}

/** The same draft always gets the same key, so the back end queues it once however often it is retried. */
async function queueAgain({ id, conversationId, input }: FollowUp): Promise<IpcResult> {
  // The id is hashed along with the input, so two follow-ups with the same text get different
  // keys, and editing the input also gives a new one.
  const key = `recovery:${await sha256(JSON.stringify([id, input]))}`;
  const queued = await window.api.turn.queue(submissionOf(conversationId, 'queue', key, input));
  // Queueing comes before the deletion, so a failure here leaves the old follow-up in place to be
  // tried again. In the reverse order its text could be lost.
  if (!queued.success) return queued;
  const dismissed = await request(window.api.turn.deleteFollowup({ conversationId, followUpId: id }));
  // A failed deletion is only reported. The message is queued by now, so the outcome remains a
  // success.
  if (!dismissed.success) {
    toast.error('Draft queued, but the old recovery card could not be dismissed. Retrying will not queue a duplicate.');
  }
  return queued;
}

async function sha256(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  // The padding gives each byte two digits, 64 in all. Without it the bytes 1, 16 and the bytes
  // 17, 0 would both read 110.
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
