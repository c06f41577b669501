import type { AskUserAnswer, AskUserQuestion } from '#bridge';

/** What the user has entered so far. Rows are counted from the first option; the one after the last is "Other…". */
export interface AnswerDraft {
  focusedRow: number;
  /** In the order of picking. */
  pickedRows: number[];
  custom: string;
  notes: string;
}

export const EMPTY_DRAFT: AnswerDraft = { focusedRow: 0, pickedRows: [], custom: '', notes: '' };

/** Null while there is nothing to send. */
export function answerOf(question: AskUserQuestion, draft: AnswerDraft): AskUserAnswer | null {
  const { options, multiSelect, header } = question;
  const labelOf = (row: number) => options[row]?.label ?? draft.custom.trim();
  const notes = draft.notes.trim() || undefined;
  if (!multiSelect) {
    const label = labelOf(draft.focusedRow);
    return label ? { kind: 'single', label, header, notes } : null;
  }
  // A typed answer counts whether or not its row was picked.
  const labels = [...new Set([...draft.pickedRows, options.length])].map(labelOf).filter(Boolean);
  return labels.length > 0 ? { kind: 'multi', labels, header, notes } : null;
}

export function withPickFlipped(draft: AnswerDraft, row: number): AnswerDraft {
  const { pickedRows } = draft;
  return {
    ...draft,
    pickedRows: pickedRows.includes(row) ? pickedRows.filter((r) => r !== row) : [...pickedRows, row],
  };
}
