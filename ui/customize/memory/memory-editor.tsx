/*
 * Edits a stored memory or writes a new one. What is typed goes into a form draft that outlives
 * the editor: Back leaves it there, whereas Cancel, a successful save and a successful delete
 * clear it. Saving an edit names the version it began from, while a new memory is first checked
 * against the names already taken.
 */
import { useRef, useState } from 'react';
import {
  DEFAULT_PROJECT_SLUG,
  MEMORY_TYPES,
  type MemoryFile,
  type MemoryWriteInput,
  memorySlug,
  slugLosesLetters,
} from '#bridge';
import { Button, confirmAction, Select, TextArea, TextField } from '#ui/kit';
import { type FormKey, toast, useFormDraft, useMemoryStore } from '#ui/state';
import styles from './memory.module.css';
import { MemoryLinkPicker } from './memory-link-picker';
import { MEMORY_TYPE_LABELS, MemoryTypeBadge } from './memory-type-badge';

type Fields = Pick<MemoryFile, 'name' | 'type' | 'description' | 'body'>;

/** The memory to edit, or what a new one starts with. */
export interface EditorSubject {
  /**
   * Decides the mode: with it the editor changes that memory, without it a new one is created.
   */
  initial?: MemoryFile;
  initialDraft?: Partial<Fields>;
}

const EMPTY: Fields = { name: '', type: 'feedback', description: '', body: '' };
const TYPE_OPTIONS = MEMORY_TYPES.map((value) => ({ value, label: MEMORY_TYPE_LABELS[value] }));

/** A memory that is started under a given name has a draft of its own. */
export const newMemoryKey = (name = ''): FormKey => ['memory', 'new', name];

export function MemoryEditor({ initial, initialDraft, onClose }: EditorSubject & { onClose(): void }) {
  // Edits and new memories have separate keys, so a draft for a new memory called 'x' does not mix
  // with changes to a stored 'x'.
  const key: FormKey = initial ? ['memory', 'edit', initial.name] : newMemoryKey(initialDraft?.name);
  // Later spreads win: the stored memory over the given start, and that over the blanks. A stored
  // memory also brings its updatedAt into the draft; a new one has none.
  const draft = useFormDraft(key, { ...EMPTY, ...initialDraft, ...initial });
  const { name, type, description, body, updatedAt } = draft.fields;
  const [saving, setSaving] = useState(false);
  const bodyField = useRef<HTMLTextAreaElement>(null);

  // The draft remembers the version it began from. Taken up later, it cannot overwrite a newer one unseen.
  const change = (fields: Partial<Fields>) => draft.patch({ ...fields, updatedAt });

  function finish(): void {
    draft.clear();
    onClose();
  }

  async function save(): Promise<void> {
    // Trimmed only here, so that blanks do not vanish while someone types. The Create button tests
    // name and body in the same trimmed form; a description may stay empty.
    const text = { name: name.trim(), type, description: description.trim(), body: body.trim() };
    // An edit replaces the memory under its old name and passes on the updatedAt of the draft, not
    // that of the memory as it is now, so that a change made in between can be noticed.
    const place = initial
      ? { projectSlug: initial.projectSlug, replaces: initial.name, expectedUpdatedAt: updatedAt }
      : await placeOfNew(text.name);
    // The user declined to replace the other memory. The editor stays open with everything typed.
    if (!place) return;
    setSaving(true);
    const saved = await useMemoryStore.getState().writeMemory({ ...text, ...place });
    setSaving(false);
    // Nothing was written, so the draft is kept and the editor stays open for another try.
    if (!saved) return;
    // The store may choose another name than the slug of the typed one, for instance one with a
    // number; the user is told which.
    if (saved.name !== memorySlug(text.name)) toast.info(`Saved as "${saved.name}"`);
    finish();
  }

  async function remove(): Promise<void> {
    if (!(await confirmAction(`Delete "${name}"? This removes the file.`))) return;
    // The name can be trusted to be the stored one, because its field is disabled while a memory
    // is edited. If the deletion fails, the draft and the editor remain.
    if (await useMemoryStore.getState().deleteEntry(name)) finish();
  }

  return (
    <>
      <div className={styles.editor}>
        <div className="inline">
          <Button onClick={onClose}>← Back</Button>
          <h2 className="label truncate grow" title={initial?.name}>
            {initial ? `Edit · ${initial.name}` : 'New memory'}
          </h2>
          {initial && (
            <Button tone="error" onClick={remove}>
              Delete
            </Button>
          )}
        </div>
        <div className={styles.identity}>
          <Select label="Type" options={TYPE_OPTIONS} value={type} onChange={(type) => change({ type })} />
          <MemoryTypeBadge type={type} />
          <TextField
            label="Name"
            mono
            placeholder="feedback_no_coauthor_trailer"
            disabled={!!initial}
            readOnly={saving}
            value={name}
            onChange={(name) => change({ name })}
          />
        </div>
        <TextField
          label="Description"
          placeholder="One-line hook shown in MEMORY.md"
          readOnly={saving}
          value={description}
          onChange={(description) => change({ description })}
        />
        <TextArea
          ref={bodyField}
          label="Body"
          rows={10}
          autoFocus
          placeholder="Body — use [[other-memory-name]] to cross-reference."
          readOnly={saving}
          value={body}
          onChange={(body) => change({ body })}
        />
        <MemoryLinkPicker textarea={bodyField} projectSlug={initial?.projectSlug ?? DEFAULT_PROJECT_SLUG} />
      </div>
      <footer className={styles.footer}>
        <Button variant="secondary" onClick={finish}>
          Cancel
        </Button>
        <Button variant="primary" busy={saving} disabled={!name.trim() || !body.trim()} onClick={save}>
          {saving ? 'Saving…' : initial ? 'Save' : 'Create'}
        </Button>
      </footer>
    </>
  );
}

/** Asks before a new memory takes the place of another. Null when the user declines. */
async function placeOfNew(name: string): Promise<Pick<MemoryWriteInput, 'replaces'> | null> {
  // Compared by slug and not letter by letter, so two spellings that give the same slug count as
  // the same memory.
  const taken = useMemoryStore.getState().entries.find((entry) => memorySlug(entry.name) === memorySlug(name));
  // Such a name is given a number, and replaces nothing.
  if (!taken || slugLosesLetters(name)) return {};
  // The empty object above means go ahead and replace nothing; null means stop, and save() then
  // writes nothing.
  return (await confirmAction(`Replace the memory "${taken.name}"?`)) ? { replaces: taken.name } : null;
}
