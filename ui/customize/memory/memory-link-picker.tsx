// Completes "[[name]]" while a memory's body is typed. The focus stays in the text, and only the keyboard chooses.

import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { insertAtCaret } from '#ui/composer';
import { claimKey, MenuRow, PopoverMenu, takesKey } from '#ui/kit';
import { useMemoryStore } from '#ui/state';
import styles from './memory.module.css';
import { MemoryTypeBadge } from './memory-type-badge';

const OPEN_LINK = /\[\[([^[\]\n]{0,40})$/;
const MAX_ROWS = 8;

/** What has been typed of the link that the caret stands in. */
const queryAtCaret = ({ value, selectionStart }: HTMLTextAreaElement) =>
  OPEN_LINK.exec(value.slice(0, selectionStart))?.[1];

interface PickerProps {
  textarea: RefObject<HTMLTextAreaElement | null>;
  /** Links count within one project. */
  projectSlug: string;
}

export function MemoryLinkPicker({ textarea, projectSlug }: PickerProps) {
  const entries = useMemoryStore((memory) => memory.entries);
  const [query, setQuery] = useState<string>();
  const [highlight, setHighlight] = useState(0);
  const holdsQuery = (text: string) => query !== undefined && text.toLowerCase().includes(query.toLowerCase());
  const rows = entries
    .filter((entry) => entry.projectSlug === projectSlug && (holdsQuery(entry.name) || holdsQuery(entry.description)))
    .slice(0, MAX_ROWS);

  const onKey = useEffectEvent((event: KeyboardEvent, field: HTMLTextAreaElement) => {
    const row = rows[highlight];
    if (!row || !takesKey(event)) return;
    // The caret may have been moved away without any typing.
    if (query === undefined || queryAtCaret(field) !== query) return setQuery(undefined);
    if (event.key === 'ArrowDown') setHighlight(Math.min(highlight + 1, rows.length - 1));
    else if (event.key === 'ArrowUp') setHighlight(Math.max(highlight - 1, 0));
    else if (event.key === 'Enter') {
      field.setSelectionRange(field.selectionStart - query.length, field.selectionEnd);
      insertAtCaret(field, `${row.name}]]`);
    } else return;
    claimKey(event);
  });

  useEffect(() => {
    const field = textarea.current;
    if (!field) return;
    const listening = new AbortController();
    const { signal } = listening;
    function follow({ target }: Event): void {
      if (target !== field || !field) return;
      setQuery(queryAtCaret(field));
      setHighlight(0);
    }
    // On the window, the editor has taken the new text already. A drawing before that would put the old one back.
    addEventListener('input', follow, { signal });
    field.addEventListener('keydown', (event) => onKey(event, field), { signal });
    field.addEventListener('blur', () => setQuery(undefined), { signal });
    return () => listening.abort();
  }, [textarea]);

  return (
    <PopoverMenu
      open={rows.length > 0}
      onClose={() => setQuery(undefined)}
      anchorRef={textarea}
      role="listbox"
      ariaLabel="Memories to link"
      autoFocus={false}
      width={360}
      className={styles.picker}
    >
      {rows.map(({ name, type }, index) => (
        <MenuRow
          key={name}
          role="option"
          tabIndex={-1}
          label={<code>{name}</code>}
          trailing={<MemoryTypeBadge type={type} />}
          active={index === highlight}
          aria-selected={index === highlight}
        />
      ))}
    </PopoverMenu>
  );
}
