/*
 * Shows one follow-up with the buttons to edit, delete, move, send or queue it again. The place
 * decides the kind: with one the card sits in the queue, without one it is a draft and also shows
 * why delivery failed. The text being edited lives in the shared edits store and not in the card,
 * so it survives unmounting. Each request to the chat store passes through succeeds, which turns a
 * refusal into a toast and a boolean.
 */
import { ArrowDown, ArrowUp } from 'lucide-react';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { FollowUp } from '#bridge';
import { Button, Card, IconButton, TextArea } from '#ui/kit';
import { type FollowUpOutcome, followUpText, toast, useChatStore } from '#ui/state';
import { dropEdit, editedInput, setEdit, useFollowUpEdits } from './edits';
import styles from './follow-ups.module.css';
import { attachmentLabel, shownText } from './labels';

interface QueuePlace {
  index: number;
  /**
   * The length of the queue, which tells the last card that it cannot move down.
   */
  count: number;
  moving: boolean;
  move(id: string, direction: -1 | 1): void;
}

const chat = useChatStore.getState;

/** Whether the action went well. If not, a toast says why. */
export async function succeeds(action: Promise<FollowUpOutcome>): Promise<boolean> {
  const outcome = await action;
  if (!outcome.success) toast.error(outcome.error);
  return outcome.success;
}

/** A queued follow-up or, without a place, a draft whose delivery failed. */
export function FollowUpCard({ followUp, place }: { followUp: FollowUp; place?: QueuePlace }) {
  const { id, status, input, rejectionMessage, recoveryReason } = followUp;
  const edit = useFollowUpEdits((edits) => edits[id]?.text);
  // Compared with undefined because an emptied field holds "", which is still an edit.
  const editing = edit !== undefined;
  const field = useRef<HTMLTextAreaElement>(null);
  const editButton = useRef<HTMLButtonElement>(null);
  const attachments = attachmentLabel(followUp);

  function startEditing(): void {
    const text = followUpText(input);
    // The text area exists only while there is an edit. Rendering at once puts it in the page
    // before the next line; otherwise the ref would still be null and the focus would go nowhere.
    flushSync(() => setEdit(followUp, text));
    field.current?.focus();
    // Puts the caret behind the existing text, so that typing continues it.
    field.current?.setSelectionRange(text.length, text.length);
  }

  function cancel(): void {
    dropEdit(id);
    // The Cancel button disappears with the edit, and the focus would be lost with it. The edit
    // button stays mounted throughout.
    editButton.current?.focus();
  }

  async function save(text: string): Promise<void> {
    const edited = editedInput(input, text);
    // Blank text on a follow-up without attachments leaves nothing to send. The edit stays open,
    // so the user can go on typing.
    if (edited.length === 0) return void toast.error('A follow-up needs text or an attachment.');
    const saved = await succeeds(chat().updateFollowUpDraft(id, edited));
    // What was typed while it was being saved is still to be saved.
    if (saved && useFollowUpEdits.getState()[id]?.text === text) dropEdit(id);
  }

  /** An open edit goes with its follow-up, unless that turns out to be sent or cannot be deleted. */
  async function remove(): Promise<void> {
    // The edit must go before the request. Once the follow-up is missing from the store, an edit
    // still held would look like one that came too late, and its text would land in the task's
    // draft.
    dropEdit(id);
    // The text comes from the render in which Delete was pressed, as the store no longer has it.
    // Setting it again also checks the follow-up at once: if it has been sent meanwhile, the
    // changed text moves to the draft.
    if (!(await succeeds(chat().deleteFollowUp(id))) && editing) setEdit(followUp, edit);
  }

  return (
    <Card
      as="article"
      className={styles.card}
      tone={place ? undefined : 'warning'}
      aria-label={place ? 'Queued follow-up' : 'Recoverable follow-up draft'}
      data-status={status}
    >
      <h3 className="caption truncate">
        {place ? `Queue ${place.index + 1}` : `${status} draft`}
        {attachments && ` · ${attachments}`}
      </h3>
      {editing ? (
        <TextArea
          ref={field}
          className={styles.body}
          aria-label="Edit follow-up text"
          rows={2}
          value={edit}
          onChange={(text) => setEdit(followUp, text)}
        />
      ) : (
        <p className={`break ${styles.body} ${styles.text}`}>{shownText(followUp)}</p>
      )}
      {!place && (
        <p role="status" className={`break toned ${styles.body} ${styles.reason}`}>
          {rejectionMessage || recoveryReason || 'Delivery was not confirmed.'}
        </p>
      )}
      <div className={`inline ${styles.actions}`} data-gap="0">
        <Button ref={editButton} size="sm" onClick={() => (editing ? save(edit) : startEditing())}>
          {editing ? 'Save' : 'Edit'}
        </Button>
        {editing && (
          <Button size="sm" onClick={cancel}>
            Cancel
          </Button>
        )}
        {place ? <QueueActions id={id} {...place} /> : <QueueDraftButton id={id} disabled={editing} />}
        <Button size="sm" onClick={remove}>
          Delete
        </Button>
      </div>
    </Card>
  );
}

/** During a move the arrows are only marked as disabled, so that the pressed one keeps the focus. */
function QueueActions({ id, index, count, moving, move }: QueuePlace & { id: string }) {
  // Sending now means steering a turn, so without an active one the button is disabled and its
  // title says why.
  const isRunning = useChatStore((state) => state.activeTurn !== null);
  return (
    <>
      <IconButton
        icon={ArrowUp}
        size="sm"
        label="Move queued follow-up up"
        title="Move up"
        disabled={index === 0}
        aria-disabled={moving || undefined}
        onClick={() => move(id, -1)}
      />
      <IconButton
        icon={ArrowDown}
        size="sm"
        label="Move queued follow-up down"
        title="Move down"
        disabled={index === count - 1}
        aria-disabled={moving || undefined}
        onClick={() => move(id, 1)}
      />
      <Button
        size="sm"
        title={isRunning ? 'Send at the current turn’s next safe boundary' : 'No running turn'}
        disabled={!isRunning}
        onClick={() => succeeds(chat().sendFollowUpNow(id))}
      >
        Send now
      </Button>
    </>
  );
}

/**
 * Disabled during an edit, because retrying passes only the id and would queue the stored wording.
 */
function QueueDraftButton({ id, disabled }: { id: string; disabled: boolean }) {
  // Success leaves the button disabled until the card goes, so that a draft is not queued twice.
  // Only a failure returns it to idle.
  const [state, setState] = useState<'idle' | 'pending' | 'queued'>('idle');
  async function queue(): Promise<void> {
    setState('pending');
    setState((await succeeds(chat().retryFollowUp(id))) ? 'queued' : 'idle');
  }
  return (
    <Button size="sm" disabled={disabled || state !== 'idle'} onClick={queue}>
      {state === 'queued' ? 'Draft queued' : 'Queue draft'}
    </Button>
  );
}
