// The browser's own confirm box stops the page: while it shows, no approval appears and no answer streams.

import { create } from 'zustand';
import { Button } from '../controls/button';
import { Dialog } from './dialog';
import styles from './dialog.module.css';

interface Question {
  id: number;
  text: string;
  resolve(confirmed: boolean): void;
}

const useQuestions = create<Question[]>(() => []);
let lastId = 0;

/** Asks the user yes or no. Questions that overlap are shown one after another. */
export function confirmAction(text: string): Promise<boolean> {
  return new Promise((resolve) => {
    useQuestions.setState((questions) => [...questions, { id: ++lastId, text, resolve }], true);
  });
}

function answer(question: Question, confirmed: boolean): void {
  useQuestions.setState((questions) => questions.filter((other) => other !== question), true);
  question.resolve(confirmed);
}

/** Shows the questions of `confirmAction`. The root view mounts it once. */
export function ConfirmHost() {
  const question = useQuestions((questions) => questions[0]);
  if (!question) return null;
  const decline = () => answer(question, false);
  return (
    <Dialog
      key={question.id}
      layer="confirm"
      width={420}
      aria-label={question.text}
      onClose={decline}
      // The second half of a double click on the button that asked must not answer, here or on "OK".
      closeOnBackdrop={false}
      footer={
        <>
          <Button variant="secondary" onClick={decline}>
            Cancel
          </Button>
          <Button variant="primary" onClick={(click) => click.detail < 2 && answer(question, true)}>
            OK
          </Button>
        </>
      }
    >
      <p className={styles.question}>{question.text}</p>
    </Dialog>
  );
}
