// The composer. It keeps no text of its own: what is typed is the draft of the open task.

import { ArrowUp, Bookmark } from 'lucide-react';
import { type ComponentType, type KeyboardEvent, memo, useCallback, useEffect, useLayoutEffect, useState } from 'react';
import { Banner, Button, claimKey, ErrorBoundary, IconButton, takesKey } from '#ui/kit';
import {
  composerOwnerKey,
  type DraftOwner,
  draftOf,
  flushDrafts,
  pickAndAttachFiles,
  toast,
  useChatStore,
  useComposerStore,
  useUiStore,
} from '#ui/state';
import { ToolActivityChip } from '../activity/tool-activity-chip';
import { ApiKeyModal } from '../keys/api-key-modal';
import { ModelDropdown } from '../keys/model-dropdown';
import { AddMenu } from '../menus/add-menu';
import { PermissionsDropdown } from '../menus/permissions-dropdown';
import { WorkingModeMenu } from '../menus/working-mode-menu';
import { handlePaste } from '../paste/paste';
import { PasteOffer } from '../paste/paste-offer';
import { Pickers } from '../pickers/pickers';
import styles from './chat-input.module.css';
import { focusAtEnd, insertAtCaret, type MessageField, takeIdleFocus, useFocusAfterTurn } from './field';
import { detectMemoryShortcut } from './memory-shortcut';
import { cycleMode } from './modes';
import { TurnControls } from './turn-controls';
import { usePromptRecall } from './use-prompt-recall';
import { useSubmit } from './use-submit';
import { useTaskState } from './use-task-state';

export interface FooterProps {
  /** Tells where the task works. It comes from a higher folder, so the frame hands it in. */
  TaskContext: ComponentType;
}

/**
 * `onSend` gets the finished prompt and not the draft, since a command or the plan preamble may
 * have changed it on the way.
 */
interface ChatInputProps extends FooterProps {
  onSend(text: string): void;
  onCancel(): void;
  isStreaming: boolean;
}

/**
 * Joins the draft store, the recall of earlier prompts and the submitting. The owner is the open
 * task, or null on the new-task screen, and everything below is read and written under it.
 */
export function ChatInput({ onSend, onCancel, isStreaming, TaskContext }: ChatInputProps) {
  const owner = useChatStore((state) => state.activeConversationId);
  const draft = useComposerStore((state) => draftOf(owner, state));
  const [field, setField] = useState<MessageField | null>(null);
  const [keyRequest, setKeyRequest] = useState<{ provider: string; model?: string }>();
  // Keeps its identity between renders. A new function each time would make the memoised `Menus`
  // draw again on every key.
  const requestKey = useCallback((provider: string, model?: string) => setKeyRequest({ provider, model }), []);
  const [pasteOffer, setPasteOffer] = useTaskState<string>(owner);
  const recall = usePromptRecall(owner);
  const sending = useSubmit({ owner, isStreaming, onSend, onRequestKey: requestKey });

  // A recalled prompt covers the draft without changing it, so ending the recall brings the typed
  // text back.
  const text = recall.prompt ?? draft.text;
  // Attachments alone are enough to send; blanks and line breaks alone are not.
  const hasContent = text.trim() !== '' || draft.attachments.length > 0;
  // Holds sending back while the draft is loading, could not be saved, still has attachments in
  // work, or waits for an answer about pasted text.
  const isComplete = draft.loaded && !draft.error && draft.processing === 0 && !pasteOffer;
  const canSend = hasContent && isComplete && !sending.isBusy;

  useEffect(() => void useComposerStore.getState().load(owner), [owner]);
  // Otherwise what is typed after a click on "New task" goes to that button, and every blank makes another task.
  useEffect(() => void (field && takeIdleFocus(field)), [field, owner]);
  useFocusAfterTurn(field, isStreaming);
  useEffect(() => {
    // A closing page gets no later chance to send out saves that are still waiting.
    window.addEventListener('pagehide', flushDrafts);
    return () => window.removeEventListener('pagehide', flushDrafts);
  }, []);
  useComposeSeed(owner, field, recall.end);

  // With `value`, React would rewrite the field's content on every key, and undo would go letter by letter.
  useLayoutEffect(() => {
    // After a key the draft already equals the field, so nothing is written and the caret stays. A
    // write happens when the text changes from outside, as with a recall, a task switch or a
    // cleared draft.
    if (field && field.value !== text) field.value = text;
  }, [field, text]);

  // The edited text becomes the draft before the recall ends; ending it alone would show the old
  // draft again and drop the edit.
  function change(text: string): void {
    useComposerStore.getState().patch(owner, { text });
    recall.end();
    sending.dismissFollowUpError();
  }

  function submit(): void {
    // Enter comes here directly, without a button that could be disabled, so the check is needed
    // here as well.
    if (!canSend) return;
    // `sending.submit` reads the draft from the store and knows nothing of a recall, so the
    // recalled prompt has to be put there first.
    if (recall.prompt) change(recall.prompt);
    // A click on Send has moved the focus to the button, which is disabled once the field is
    // empty.
    field?.focus();
    sending.submit();
  }

  function handleKey(event: KeyboardEvent<MessageField>): void {
    // While the paste offer is open Enter does not count as a send key.
    const isSendKey = event.key === 'Enter' && !event.shiftKey && !pasteOffer;
    // The browser would put in a line break for each repeat of an Enter that is held down.
    if (isSendKey && event.repeat) event.preventDefault();
    // Everything below depends on this check, including the sending. An Enter that confirms a
    // composed word must not get past it.
    if (!takesKey(event)) return;

    if (pasteOffer) {
      // Keys other than Escape keep their usual effect in the field while the offer is open.
      if (event.key !== 'Escape') return;
      claimKey(event);
      setPasteOffer(null);
    } else if (isSendKey) {
      event.preventDefault();
      submit();
    } else if (event.key === 'Tab' && event.shiftKey && text === '') {
      // Only in an empty field: with text in it, Shift+Tab moves the focus back as it does
      // elsewhere.
      event.preventDefault();
      void cycleMode();
    } else if (draft.loaded) recall.handleKey(event);
  }

  // Asking for the key left the draft alone, so it is still there to be sent with another Enter.
  function unlock(): void {
    setKeyRequest(undefined);
    toast.success('Key saved — model unlocked');
  }

  return (
    <div className={styles.chatInput}>
      <LocalPlanBanner />
      {pasteOffer && field && (
        <PasteOffer text={pasteOffer} owner={owner} field={field} onClose={() => setPasteOffer(null)} />
      )}
      {sending.followUpError && (
        <Banner tone="error" onDismiss={sending.dismissFollowUpError} dismissLabel="Dismiss follow-up error">
          {sending.followUpError} Your draft is still editable.
        </Banner>
      )}

      <div className={styles.box}>
        {field && !isStreaming && !recall.prompt && (
          <Pickers key={composerOwnerKey(owner)} owner={owner} field={field} text={text} />
        )}
        <textarea
          ref={setField}
          rows={1}
          dir="auto"
          data-chat-input
          aria-label="Message Oskavel"
          placeholder={
            isStreaming ? 'Write a follow-up, then choose Steer or Queue' : 'What would you like to work on?'
          }
          // A disabled field would lose the focus for good.
          readOnly={!draft.loaded}
          onChange={(event) => change(event.target.value)}
          onKeyDown={handleKey}
          onPaste={(event) => draft.loaded && handlePaste(event, owner, setPasteOffer)}
        />
        <div className={styles.toolbar}>
          <Menus field={field} onRequestKey={requestKey} />
          {isStreaming ? (
            <TurnControls key={owner} canSend={canSend} onSubmit={submit} onCancel={onCancel} />
          ) : (
            <SendButton remembers={detectMemoryShortcut(text) !== null} disabled={!canSend} onClick={submit} />
          )}
        </div>
        <Footer TaskContext={TaskContext} />
      </div>

      {draft.error && (
        <Banner
          tone="error"
          actions={
            <Button size="sm" variant="secondary" onClick={() => useComposerStore.getState().retry(owner)}>
              Retry draft save
            </Button>
          }
        >
          {draft.error}
        </Banner>
      )}
      {keyRequest && (
        <ApiKeyModal
          defaultProvider={keyRequest.provider}
          pickedModel={keyRequest.model}
          required={false}
          onDismiss={() => setKeyRequest(undefined)}
          onComplete={unlock}
        />
      )}
    </div>
  );
}

/** Takes the text that another view hands to the composer. */
function useComposeSeed(owner: DraftOwner, field: MessageField | null, onTaken: () => void): void {
  // Selects a boolean, so this renders when a seed appears or goes and not for each change of its
  // text.
  const isWaiting = useUiStore((state) => state.composeDraft !== '');
  // Without a dependency list this looks after every render, so a seed that came before the field
  // existed is taken as soon as there is one.
  useEffect(() => {
    const seed = isWaiting && field && useUiStore.getState().consumeComposeDraft();
    if (!seed) return;
    // A recalled prompt would hide the draft to which the seed is being added.
    onTaken();
    const appended = useComposerStore.getState().append(owner, seed);
    // The appended text reaches the field with the next render. Setting the caret before that
    // would leave it at the end of the old text.
    void appended.then(() => requestAnimationFrame(() => focusAtEnd(field)));
  });
}

/**
 * Follows the interface's own flag, which applies until there is a task; a task's plan mode is
 * kept elsewhere.
 */
function LocalPlanBanner() {
  const isOn = useUiStore((state) => state.planMode);
  const turnOff = (
    <Button size="sm" title="Turn plan mode off" onClick={() => useUiStore.getState().setPlanMode(false)}>
      off
    </Button>
  );
  return isOn && <Banner actions={turnOff}>Plan mode · Shift+Tab to toggle</Banner>;
}

/**
 * Both forms call the same submit, which looks for the memory shortcut itself. The choice here
 * only tells beforehand what Enter will do.
 */
function SendButton({ remembers, ...button }: { remembers: boolean; disabled: boolean; onClick(): void }) {
  return remembers ? (
    <Button className="push" variant="primary" icon={Bookmark} title="Open memory editor (Enter)" {...button}>
      Remember
    </Button>
  ) : (
    <IconButton className="push" variant="primary" icon={ArrowUp} label="Send" title="Send (Enter)" {...button} />
  );
}

// Typing draws neither of these two again.

const Menus = memo(
  ({ field, onRequestKey }: { field: MessageField | null; onRequestKey(provider: string, model: string): void }) => {
    // Turns existing text into the command's argument: "tidy up" becomes "/tidy up". Text that
    // already starts with a slash only gets the focus.
    function insertSlash(): void {
      field?.focus();
      if (!field || field.value.startsWith('/')) return;
      // `insertAtCaret` replaces the selection, so an empty one at the start keeps the text from
      // being overwritten.
      field.setSelectionRange(0, 0);
      insertAtCaret(field, '/');
    }

    return (
      <>
        {/* The closing menu gives the focus to its own button first. */}
        <AddMenu onPickFile={pickAndAttachFiles} onInsertSlash={() => requestAnimationFrame(insertSlash)} />
        <ModelDropdown onRequestKey={onRequestKey} />
        <WorkingModeMenu />
        <PermissionsDropdown />
      </>
    );
  },
);

/**
 * Each part has an error boundary of its own, so a failure in one leaves the other and the
 * composer standing.
 */
const Footer = memo(({ TaskContext }: FooterProps) => (
  <div className={styles.footer}>
    <ErrorBoundary what="The task's location">
      <TaskContext />
    </ErrorBoundary>
    <div className="push">
      <ErrorBoundary what="The tool activity">
        <ToolActivityChip />
      </ErrorBoundary>
    </div>
  </div>
));
