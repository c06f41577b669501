// Unsaved changes to follow-ups. They outlive their cards: a visit to another task keeps them, and when the back end
// sends the old wording first, the new one goes to the task's draft.

import { create } from 'zustand';
import type { FollowUp, InputItem } from '#bridge';
import { followUpText, replaceFollowUpText, toast, useChatStore, useComposerStore } from '#ui/state';

interface FollowUpEdit {
  followUp: FollowUp;
  text: string;
}

/** By follow-up id. */
export const useFollowUpEdits = create<Record<string, FollowUpEdit>>(() => ({}));

let stopWatching: (() => void) | undefined;

export const isDraft = ({ status }: FollowUp) => status === 'rejected' || status === 'recovered';

export function setEdit(followUp: FollowUp, text: string): void {
  useFollowUpEdits.setState({ [followUp.id]: { followUp, text } });
  stopWatching ??= useChatStore.subscribe(rescueEdits);
  rescueEdits();
}

export function dropEdit(id: string): void {
  const { [id]: _dropped, ...edits } = useFollowUpEdits.getState();
  useFollowUpEdits.setState(edits, true);
  if (Object.keys(edits).length > 0) return;
  stopWatching?.();
  stopWatching = undefined;
}

function rescueEdits(): void {
  for (const { followUp, text } of Object.values(useFollowUpEdits.getState())) {
    const { id, conversationId } = followUp;
    const task = useChatStore.getState().turnControlByConversation[conversationId];
    const current = task?.followUps.find((held) => held.id === id);
    if (current && (current.status === 'queued' || isDraft(current))) continue;

    dropEdit(id);
    const hasChanged = text.trim() !== '' && text.trim() !== followUpText((current ?? followUp).input).trim();
    // A task that was deleted has no draft.
    if (!task || !hasChanged) continue;
    void useComposerStore.getState().append(conversationId, text);
    toast.warning('The follow-up was already sent. Your edit is in the input.');
  }
}

/** The input with this as its typed text. Without a text, only the attachments stay. */
export function editedInput(input: InputItem[], text: string): InputItem[] {
  if (text.trim()) return replaceFollowUpText(input, text.trim());
  const typed = input.find(({ type }) => type === 'text');
  return input.filter((item) => item !== typed);
}
