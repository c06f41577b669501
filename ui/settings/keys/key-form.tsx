/*
 * Lets the user save, replace or delete one secret without knowing where it is kept. The caller
 * supplies the requests with their messages, and a reload that fetches the new state afterwards.
 * Saving and deleting both run through the caller's action, so their busy state is shared with the
 * other buttons that use it.
 */
import { type FormEvent, type ReactNode, useState } from 'react';
import { ensurePlaintextConsentIfNeeded } from '#ui/composer';
import { Button } from '#ui/kit';
import { requestOrToast, toast } from '#ui/state';
import { type Action, type Change, SecretField } from '../controls';

interface KeyFormProps {
  /** Whose key it is. */
  label: string;
  hasKey: boolean;
  /** Shows while no key is stored. */
  placeholder?: string;
  action: Action;
  /**
   * Called on submit with the trimmed key, once the user has agreed to plaintext storage where
   * that is needed.
   */
  saving(key: string): Change & { success: string };
  deleting: Change;
  /**
   * Must bring hasKey up to date, since the placeholder and the Delete button follow from it.
   */
  reload(): Promise<unknown>;
  /** Stands between "Save key" and "Delete". */
  test?: ReactNode;
  /** Further buttons. */
  children?: ReactNode;
}

/** The field for one key and its buttons. A stored key never comes back, so the field always starts empty. */
export function KeyForm(props: KeyFormProps) {
  const { label, hasKey, placeholder = 'Paste API key', action, saving, deleting, reload, test, children } = props;
  const [draft, setDraft] = useState('');
  const key = draft.trim();
  // The label keeps the names apart when several forms share one action, so labels must differ
  // there.
  const [saveAction, deleteAction] = [`save:${label}`, `delete:${label}`];

  // Handles the form's submit, so Enter in the field works like the button; the default would load
  // a new page.
  function save(event: FormEvent) {
    event.preventDefault();
    void action.run(saveAction, async () => {
      // Declining, like a failed request below, returns before the draft is cleared, so nothing
      // has to be typed again.
      if (!(await ensurePlaintextConsentIfNeeded())) return;
      const { request, failure, success } = saving(key);
      if (!(await requestOrToast(request(), failure)).success) return;
      toast.success(success);
      setDraft('');
      // Awaited inside the action, so the form stays busy until the new state is loaded.
      await reload();
    });
  }

  return (
    <form className="stack" onSubmit={save}>
      <SecretField
        name={`${label} API key`}
        placeholder={hasKey ? 'Replace key...' : placeholder}
        readOnly={action.isBusy(saveAction)}
        value={draft}
        onChange={setDraft}
      />
      <div className="inline wrap">
        <Button
          type="submit"
          size="sm"
          variant="primary"
          aria-label={`Save key, ${label}`}
          {...action.button(saveAction, key !== '')}
        >
          Save key
        </Button>
        {test}
        <Button
          size="sm"
          variant="danger"
          aria-label={`Delete, ${label}`}
          onClick={() => action.send(deleteAction, { ...deleting, after: reload })}
          {...action.button(deleteAction, hasKey)}
        >
          Delete
        </Button>
        {children}
      </div>
    </form>
  );
}
