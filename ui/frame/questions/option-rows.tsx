/*
 * Draws the options as radio buttons or checkboxes and turns clicks and keys into new drafts. It
 * holds no draft itself: changes go up through one callback and finished drafts through the other.
 * Focus follows the draft's focused row, so the arrow keys handled by the parent move it too.
 */
import { Square, SquareCheck } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react';
import type { AskUserQuestion } from '#bridge';
import { ChoiceCard, Icon, TextField, takesKey } from '#ui/kit';
import { type AnswerDraft, withPickFlipped } from './answer';

interface OptionRowsProps {
  question: AskUserQuestion;
  draft: AnswerDraft;
  /** Keeps the keyboard while the arrows move through the options. */
  notesField: RefObject<HTMLElement | null>;
  onChange(draft: AnswerDraft): void;
  onSend(draft: AnswerDraft): void;
}

/** The options and "Other…", with the field for an answer of the user's own. */
export function OptionRows({ question, draft, notesField, onChange, onSend }: OptionRowsProps) {
  const { options, multiSelect } = question;
  const { focusedRow, pickedRows } = draft;
  // Row numbers below this one index the options; this one stands for "Other…".
  const otherRow = options.length;
  const typed = draft.custom.trim();
  // Attached to whichever card is focused in the draft, so the effect below needs no lookup.
  const focusedOption = useRef<HTMLButtonElement>(null);
  const customField = useRef<HTMLInputElement>(null);

  useEffect(() => {
    // Leaves the focus alone on the "Other…" row, whose field takes it, and while the user is in
    // the notes field.
    if (focusedRow !== otherRow && document.activeElement !== notesField.current) focusedOption.current?.focus();
  }, [focusedRow, otherRow, notesField]);

  // In a single-choice question a click on an option answers at once. It sends the moved draft,
  // since the one in the props still has the old row.
  function click(row: number) {
    const moved = { ...draft, focusedRow: row };
    if (row === otherRow) {
      onChange(moved);
      // Matters when the field is already shown. When it is not, the ref is still null and the
      // field focuses itself on mounting.
      customField.current?.focus();
    } else if (multiSelect) onChange(withPickFlipped(moved, row));
    else onSend(moved);
  }

  function handleKey(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    const acts = takesKey(event);
    // The browser would turn either key into a click.
    event.preventDefault();
    // Enter sends in both modes. Space flips the focused row in a multiple choice and does nothing
    // in a single one.
    if (acts && event.key === 'Enter') onSend(draft);
    else if (acts && multiSelect) onChange(withPickFlipped(draft, focusedRow));
  }

  // What was typed is sent although its field has gone, so the row goes on showing it.
  const showsTyped = multiSelect && typed && focusedRow !== otherRow;
  const rows = [...options, { label: 'Other…', description: showsTyped ? typed : 'Type a custom answer below.' }];

  return (
    <div role={multiSelect ? 'group' : 'radiogroup'} className="stack" data-gap="6">
      {rows.map(({ label, description }, row) => {
        const focused = row === focusedRow;
        // Typed text marks "Other…" as picked, matching the answer, which includes it either way.
        const picked = pickedRows.includes(row) || (row === otherRow && typed !== '');
        // Only the focused card can be reached with Tab; the others are reached with the arrows.
        return (
          <ChoiceCard
            key={row}
            ref={focused ? focusedOption : null}
            role={multiSelect ? 'checkbox' : 'radio'}
            density="compact"
            label={
              <>
                {multiSelect && <Icon icon={picked ? SquareCheck : Square} tone={picked ? 'accent' : 'muted'} />}
                {label}
              </>
            }
            description={description}
            selected={multiSelect ? picked : focused}
            active={focused}
            autoFocus={row === 0}
            tabIndex={focused ? 0 : -1}
            onSelect={() => click(row)}
            onKeyDown={handleKey}
          />
        );
      })}
      {focusedRow === otherRow && (
        <TextField
          ref={customField}
          autoFocus
          aria-label="Your answer"
          placeholder="Your answer…"
          value={draft.custom}
          onChange={(custom) => onChange({ ...draft, custom })}
        />
      )}
    </div>
  );
}
