/*
 * Puts an agent's question to the user in a modal and sends back an answer or a cancellation
 * through the questions store. The dialog owns the draft: the option rows, the arrow keys and the
 * notes field each replace it with a changed copy. Sending turns a draft into an answer. The
 * store's queue decides what is shown, so the next question appears when the first leaves it.
 */
import { X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { type AskUserOption, type AskUserQuestion, cutText } from '#bridge';
import { Badge, Button, ErrorBoundary, IconButton, Modal, TextField, Toolbar, takesKey, useNow } from '#ui/kit';
import { useQuestionsStore } from '#ui/state';
import { MarkdownRenderer } from '#ui/transcript';
import { useHasteGuard } from '../approvals/haste';
import { type AnswerDraft, answerOf, EMPTY_DRAFT } from './answer';
import styles from './ask-user-modal.module.css';
import { OptionRows } from './option-rows';

const CHECK_ENDED_MS = 2000;
const HEADER_LENGTH = 12;

/** Shows the waiting questions one after the other, oldest first. */
export function AskUserModal() {
  const question = useQuestionsStore((store) => store.questions[0]);
  // The key gives each request a fresh dialog. Without it, the picks and notes of one question
  // would carry over to the next.
  return question && <QuestionDialog key={question.requestId} question={question} />;
}

function QuestionDialog({ question }: { question: AskUserQuestion }) {
  const { respond, dropEnded } = useQuestionsStore.getState();
  const [draft, setDraft] = useState(EMPTY_DRAFT);
  const notesField = useRef<HTMLInputElement>(null);
  useHasteGuard();

  // Has the store drop ended questions every two seconds while a dialog is up, and the timer stops
  // with the dialog.
  useEffect(() => {
    const timer = setInterval(dropEnded, CHECK_ENDED_MS);
    return () => clearInterval(timer);
  }, [dropEnded]);

  // Closing the modal, the X and the Cancel button all send this, so the request gets a reply in
  // each case.
  const cancel = () => respond(question.requestId, { kind: 'cancelled' });

  // Takes the draft as an argument because a click on an option sends a draft that was never put
  // into state. With nothing picked or typed there is no answer, and the dialog stays open.
  function send(finished: AnswerDraft) {
    const answer = answerOf(question, finished);
    if (answer) void respond(question.requestId, answer);
  }

  function moveFocus(event: KeyboardEvent) {
    // Other keys give undefined and are left alone.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step || !takesKey(event)) return;
    event.preventDefault();
    // The upper bound is the number of options and not one less, because "Other…" follows them.
    // With three options the rows run from 0 to 3, and moving down from 3 stays there.
    setDraft({ ...draft, focusedRow: Math.max(0, Math.min(draft.focusedRow + step, question.options.length)) });
  }

  return (
    <Modal aria-label="Question from agent" layer="decision" width={760} onClose={cancel} onKeyDown={moveFocus}>
      <Toolbar ruled className={styles.header}>
        <Badge tone="accent">{cutText(question.header, HEADER_LENGTH)}</Badge>
        <Countdown question={question} />
        <IconButton icon={X} label="Cancel" className="push" onClick={cancel} />
      </Toolbar>
      <div className={styles.body}>
        <div className={styles.choices}>
          <p className={styles.question}>{question.question}</p>
          <OptionRows question={question} draft={draft} notesField={notesField} onChange={setDraft} onSend={send} />
        </div>
        <div className={styles.detail}>
          <Detail key={draft.focusedRow} option={question.options[draft.focusedRow]} />
        </div>
      </div>
      <div className={styles.footer}>
        <TextField
          ref={notesField}
          className="grow"
          aria-label="Notes"
          placeholder="Optional notes for the agent…"
          value={draft.notes}
          onChange={(notes) => setDraft({ ...draft, notes })}
        />
        <Button variant="secondary" onClick={cancel}>
          Cancel
        </Button>
        <Button variant="primary" onClick={() => send(draft)}>
          Send
        </Button>
      </div>
    </Modal>
  );
}

function Countdown({ question: { askedAt, timeoutMs, multiSelect } }: { question: AskUserQuestion }) {
  // Rounded up, so 1200 ms left shows as 2, and never below 0. Reaching 0 does nothing here by
  // itself.
  const secondsLeft = Math.max(0, Math.ceil((askedAt + timeoutMs - useNow(250)) / 1000));
  return (
    <span className="hint">
      <span className={styles.seconds}>{secondsLeft}</span>s · {multiSelect ? 'multi-select' : 'pick one'}
    </span>
  );
}

/**
 * The "Other…" row lies past the last option, so it arrives as undefined and gets the hint. The
 * caller keys this by row, so a preview that failed does not leave its error standing for the next
 * one.
 */
function Detail({ option }: { option?: AskUserOption }) {
  if (option?.preview) {
    return (
      <ErrorBoundary what="This preview">
        <MarkdownRenderer content={option.preview} />
      </ErrorBoundary>
    );
  }
  return option?.description ? <p>{option.description}</p> : <p className="hint">Focus an option to see details.</p>;
}
