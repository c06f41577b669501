/*
 * Draws a list of rows and lets the keyboard work it through listeners on the message field. The
 * highlight is kept with the `resetKey` it was set for, and both keys and mouse change it through
 * `moveTo`. The row it points at decides what the apply keys hand to `onApply` and what the field
 * announces as its active option.
 */
import { type ReactNode, useEffect, useId, useLayoutEffect, useState } from 'react';
import { claimKey, MenuRow, takesKey } from '#ui/kit';
import type { MessageField } from '../input/field';
import styles from './picker.module.css';

interface PickerProps {
  field: MessageField;
  label: string;
  rows: { value: string; label: ReactNode; detail?: ReactNode; title?: string }[];
  /** Stands in place of the rows while there are none. */
  empty: ReactNode;
  footer?: string;
  /** The keys that take the highlighted row. */
  applyKeys: string[];
  /** The highlight returns to the first row when this changes. */
  resetKey?: string;
  onApply(value: string): void;
  onClose?(): void;
}

/** A list above the composer. The focus stays in the message field, whose keys the list sees first. */
export function Picker({ field, label, rows, empty, footer, applyKeys, resetKey, onApply, onClose }: PickerProps) {
  const listId = useId();
  const [highlight, setHighlight] = useState({ index: 0, resetKey });
  // An index of 0 must count as valid even without rows. If the bound were 0 then, each render
  // would set the state again without end.
  const isStale = highlight.resetKey !== resetKey || highlight.index >= Math.max(1, rows.length);
  const moveTo = (index: number) => setHighlight({ index, resetKey });
  // Setting the state while rendering makes React render again before it shows anything, so an
  // outdated highlight is not seen.
  if (isStale) moveTo(0);
  const { index } = highlight;
  const current = rows[index];
  const currentId = current && `${listId}-${index}`;

  // There is no dependency list on purpose: the listener is replaced after every render and so
  // works with the current rows, index and callbacks.
  useLayoutEffect(() => {
    function handleKey(event: KeyboardEvent): void {
      // A key that isn't taken or has no use here is left unclaimed and goes on to the field. That
      // includes Escape without `onClose`, and the arrows while there are no rows.
      if (!takesKey(event)) return;
      if (event.key === 'Escape' && onClose) onClose();
      else if (!current) return;
      else if (event.key === 'ArrowDown') moveTo((index + 1) % rows.length);
      else if (event.key === 'ArrowUp') moveTo((index + rows.length - 1) % rows.length);
      else if (applyKeys.includes(event.key)) onApply(current.value);
      else return;
      claimKey(event);
    }
    field.addEventListener('keydown', handleKey);
    return () => field.removeEventListener('keydown', handleKey);
  });

  // The focus never enters the list, so these attributes tell assistive technology which row is
  // current. They are removed when no row is left or the picker goes away.
  useEffect(() => {
    if (!currentId) return;
    document.getElementById(currentId)?.scrollIntoView({ block: 'nearest' });
    field.setAttribute('aria-controls', listId);
    field.setAttribute('aria-activedescendant', currentId);
    return () => {
      field.removeAttribute('aria-controls');
      field.removeAttribute('aria-activedescendant');
    };
  }, [field, listId, currentId]);

  return (
    <div className={styles.picker} onMouseDownCapture={(event) => event.preventDefault()}>
      {rows.length === 0 ? (
        <p role="status" className="hint break">
          {empty}
        </p>
      ) : (
        <div role="listbox" id={listId} aria-label={label} tabIndex={-1}>
          {rows.map(({ value, ...row }, at) => (
            <MenuRow
              key={value}
              {...row}
              role="option"
              id={`${listId}-${at}`}
              tabIndex={-1}
              active={at === index}
              aria-selected={at === index}
              onMouseMove={() => at !== index && moveTo(at)}
              onSelect={() => onApply(value)}
            />
          ))}
        </div>
      )}
      {footer && <footer className="caption">{footer}</footer>}
    </div>
  );
}
