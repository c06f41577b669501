// What was typed into forms, kept while the form is out of sight. It lives in memory only.
// Only a form's success and its own "Cancel" clear an entry. Secrets never come here.

import { create } from 'zustand';

/** A form and what it is about, such as `['commit', folder]`. */
export type FormKey = [
  form: 'commit' | 'pull-request' | 'review' | 'memory' | 'skill' | 'new-skill',
  ...subject: (string | number | null)[],
];

/** The fields that were changed, by form and subject. */
const formDrafts = create<Record<string, object | undefined>>(() => ({}));

export interface FormDraft<Fields> {
  /** `initial`, with what was typed laid over it. */
  fields: Fields;
  /** Whether anything was typed since the last `clear`. */
  touched: boolean;
  /** Changes some fields. The function form sees the newest ones, also after a wait. */
  patch(change: Partial<Fields> | ((fields: Fields) => Partial<Fields>)): void;
  clear(): void;
}

/** `patch` and `clear` keep to the key of the drawing they come from, and outlive the view. */
export function useFormDraft<Fields extends object>(key: FormKey, initial: Fields): FormDraft<Fields> {
  const id = JSON.stringify(key);
  const typed = formDrafts((drafts) => drafts[id]);
  return {
    fields: { ...initial, ...typed },
    touched: typed !== undefined,
    patch: (change) =>
      formDrafts.setState(({ [id]: before }) => ({
        [id]: { ...before, ...(typeof change === 'function' ? change({ ...initial, ...before }) : change) },
      })),
    clear: () => formDrafts.setState({ [id]: undefined }),
  };
}
