// What Enter does: a follow-up, a memory, a command or a prompt. The text leaves the draft only once it has arrived.

import { useRef, useState } from 'react';
import { PLAN_PREAMBLE } from '#bridge';
import {
  type DraftOwner,
  draftOf,
  toast,
  useChatStore,
  useComposerStore,
  useModelStore,
  useProvidersStore,
  useSettingsStore,
  useUiStore,
} from '#ui/state';
import { handleSlashCommand } from '../commands/slash-commands';
import { detectMemoryShortcut } from './memory-shortcut';
import { useTaskState } from './use-task-state';

interface SubmitOptions {
  /**
   * Fixed for each call: a result that arrives after a task switch still goes to the draft it came
   * from.
   */
  owner: DraftOwner;
  isStreaming: boolean;
  onSend(text: string): void;
  onRequestKey(providerId: string): void;
}

export function useSubmit({ owner, isStreaming, onSend, onRequestKey }: SubmitOptions) {
  // A list and not a flag, because a command can still run in one task while another is open and
  // submits its own.
  const [busyOwners, setBusyOwners] = useState<DraftOwner[]>([]);
  const [followUpError, setFollowUpError] = useTaskState<string>(owner);
  /** A follow-up that is tried again keeps its id, so the back end stores it once. */
  const unconfirmed = useRef<{ key: string; id: string }>(undefined);

  const setText = (text: string) => useComposerStore.getState().patch(owner, { text });

  /** Nothing else is submitted from this draft meanwhile, and what is typed meanwhile stays. */
  async function clearAfter(text: string, mayClear: Promise<boolean>): Promise<void> {
    setBusyOwners((owners) => [...owners, owner]);
    // The draft is read again after the wait. If "/compact" was submitted and the field now says
    // "next", the two differ and "next" stays.
    if ((await mayClear) && draftOf(owner).text === text) setText('');
    setBusyOwners((owners) => owners.filter((busy) => busy !== owner));
  }

  // Answers whether the text has arrived, which decides in `clearAfter` if the draft may be
  // emptied.
  async function sendFollowUp(text: string): Promise<boolean> {
    const { activeTurn, submitFollowUp } = useChatStore.getState();
    if (!activeTurn) return false;
    const mode = useSettingsStore.getState().settings.followUpBehavior;
    // Whatever makes it a different follow-up is part of the key. The same text tried again keeps
    // its id, while an edit, another mode or another turn gets a new one.
    const key = JSON.stringify([owner, activeTurn.turnId, mode, text, draftOf(owner).attachments]);
    if (unconfirmed.current?.key !== key) unconfirmed.current = { key, id: crypto.randomUUID() };

    setFollowUpError(null);
    const outcome = await submitFollowUp(text, mode, unconfirmed.current.id);
    // Once confirmed the id is dropped, so the same words sent again count as a second follow-up.
    if (outcome.success) unconfirmed.current = undefined;
    else {
      setFollowUpError(outcome.error);
      toast.error(outcome.error);
    }
    return outcome.success;
  }

  // The order decides: during a turn even "# note" or "/compact" is a follow-up, and only
  // otherwise are the key, the memory shortcut and the commands looked at.
  function submit(): void {
    const { text } = draftOf(owner);
    const trimmed = text.trim();
    if (isStreaming) return void clearAfter(text, sendFollowUp(trimmed));

    const lockedProvider = providerWithoutKey();
    const memory = detectMemoryShortcut(text);
    // Asks for the key and stops there, with the draft unchanged.
    if (lockedProvider) onRequestKey(lockedProvider);
    else if (memory) {
      useUiStore.getState().seedMemoryDescription(memory.description);
      // Only the first line moves to the memory editor: "# Title\ntwo" leaves "two".
      setText(memory.rest);
    } else if (trimmed.startsWith('/')) void clearAfter(text, handleSlashCommand(trimmed, onSend));
    else onSend(useUiStore.getState().planMode ? PLAN_PREAMBLE + trimmed : trimmed);
  }

  return {
    submit,
    isBusy: busyOwners.includes(owner),
    followUpError,
    dismissFollowUpError: () => setFollowUpError(null),
  };
}

function providerWithoutKey(): string | undefined {
  const { activeModel } = useChatStore.getState();
  const provider = useModelStore.getState().models.find(({ id }) => id === activeModel)?.provider;
  const { loaded, canUse } = useProvidersStore.getState();
  // Until the providers are loaded nothing is reported as locked, so sending does not wait for
  // them.
  return loaded && !canUse(provider) ? provider : undefined;
}
