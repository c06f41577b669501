/*
 * Lists the collections and lets the user select, rename or delete each one. An entry swaps its
 * row for a text field while it is being renamed; the field reports back through onEnd, which says
 * what name to keep and whether a key ended it. Everything lasting goes through the store, so an
 * entry holds only its renaming flag.
 */
import { X } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { RagCollection } from '#bridge';
import { claimKey, IconButton, ListRow, TextField, takesKey } from '#ui/kit';
import { useRagStore } from '#ui/state';
import { useAction } from '../controls';
import styles from './library.module.css';

const { selectCollection, renameCollection, deleteCollection } = useRagStore.getState();

export function CollectionList() {
  const collections = useRagStore((store) => store.collections);
  return (
    <ul className={styles.collections} aria-label="Collections">
      {collections.map((collection) => (
        <CollectionEntry key={collection.id} collection={collection} />
      ))}
    </ul>
  );
}

function CollectionEntry({ collection: { id, name, embedderId } }: { collection: RagCollection }) {
  const selected = useRagStore((store) => store.activeCollectionId === id);
  // Undefined until the documents of this collection are in the store. The detail is then the
  // embedder id alone; afterwards 0 gives "0 docs · …" and 1 gives "1 doc · …".
  const count = useRagStore((store) => store.documents.get(id)?.length);
  const [renaming, setRenaming] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const action = useAction();

  function endRenaming(newName: string, byKey: boolean) {
    // An empty or unchanged name sends nothing, and Escape relies on this by handing back the old
    // name.
    if (newName && newName !== name) void renameCollection(id, newName);
    // After a blur the user has already moved on, so focus must not be pulled back to the row.
    if (!byKey) return setRenaming(false);
    // The row's button does not exist while the field is shown. Rendering synchronously mounts it
    // and fills the ref, so the focus call on the next line has a target.
    flushSync(() => setRenaming(false));
    button.current?.focus();
  }

  const remove = () =>
    action.run('delete', () => deleteCollection(id), `Delete collection "${name}" and all its documents?`);

  return (
    <li data-row>
      {renaming ? (
        <RenameField name={name} onEnd={endRenaming} />
      ) : (
        <ListRow
          ref={button}
          label={name}
          detail={count === undefined ? embedderId : `${count} ${count === 1 ? 'doc' : 'docs'} · ${embedderId}`}
          selected={selected}
          aria-keyshortcuts="F2"
          onClick={() => selectCollection(id)}
          onDoubleClick={() => setRenaming(true)}
          onKeyDown={(event) => event.key === 'F2' && setRenaming(true)}
          actions={
            <IconButton size="sm" icon={X} label={`Delete collection, ${name}`} title="Delete" onClick={remove} />
          }
        />
      )}
    </li>
  );
}

function RenameField({ name, onEnd }: { name: string; onEnd(newName: string, byKey: boolean): void }) {
  const [typed, setTyped] = useState(name);

  function endOnKey(event: KeyboardEvent) {
    // Other keys are left to the field, and so are Enter and Escape when takesKey turns them down.
    if ((event.key !== 'Enter' && event.key !== 'Escape') || !takesKey(event)) return;
    // Claimed so that Escape ends the renaming without also closing the settings dialog around it.
    claimKey(event);
    onEnd(event.key === 'Enter' ? typed.trim() : name, true);
  }

  return (
    <TextField
      autoFocus
      className={styles.rename}
      aria-label="Collection name"
      value={typed}
      onChange={setTyped}
      onFocus={(event) => event.currentTarget.select()}
      onKeyDown={endOnKey}
      onBlur={() => onEnd(typed.trim(), false)}
    />
  );
}
