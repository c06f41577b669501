import { type KeyboardEvent, type SyntheticEvent, useState } from 'react';
import { Button, claimKey, TextField, takesKey } from '#ui/kit';
import styles from './rename-form.module.css';

interface RenameFormProps {
  label: string;
  name: string;
  /** Answers whether the name was saved. If not, the form stays. */
  onSave(name: string): Promise<boolean>;
  onDone(): void;
}

/** In a low window the buttons under the field would stay out of sight. */
const reveal = (form: HTMLFormElement | null) => form?.scrollIntoView({ block: 'nearest' });

/** Stands in the place of a row while its task or project is renamed. */
export function RenameForm({ label, name, onSave, onDone }: RenameFormProps) {
  const [text, setText] = useState(name);
  const [saving, setSaving] = useState(false);
  const newName = text.trim();

  async function save(event: SyntheticEvent) {
    event.preventDefault();
    if (!newName || saving) return;
    setSaving(true);
    if (await onSave(newName)) onDone();
    else setSaving(false);
  }

  function cancelOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape' || !takesKey(event)) return;
    claimKey(event);
    onDone();
  }

  return (
    <form ref={reveal} className={styles.form} onSubmit={save} onKeyDown={cancelOnEscape}>
      <TextField autoFocus aria-label={label} className={styles.field} value={text} onChange={setText} />
      <Button type="submit" size="sm" variant="secondary" disabled={!newName} busy={saving}>
        Save
      </Button>
      <Button size="sm" onClick={onDone}>
        Cancel
      </Button>
    </form>
  );
}
