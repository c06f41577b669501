/*
 * A search over the settings pages, built as a combobox: the focus stays in the field while
 * `highlight` marks the result that Enter chooses. A query replaces the children with its results,
 * and an empty one brings them back. Choosing a result empties the query but remembers its text
 * and position, from which the back button restores the list. The results are not kept in state
 * but found anew from the query at each render.
 */
import { ArrowLeft, Search, X } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { Button, claimKey, IconButton, ListRow, TextField, takesKey } from '#ui/kit';
import { SETTINGS_GROUPS, type SettingsLeafId, searchSettings } from '#ui/state';
import styles from './settings-dialog.module.css';

/** The search field, and under it the results or, while it is empty, the children. */
export function SettingsSearch({ onChoose, children }: { onChoose(id: SettingsLeafId): void; children: ReactNode }) {
  const [query, setQuery] = useState('');
  /** The query from which a result was last chosen. */
  const [lastQuery, setLastQuery] = useState('');
  const [highlight, setHighlight] = useState(0);
  const field = useRef<HTMLInputElement>(null);
  const listId = useId();
  const results = searchSettings(query);
  // Undefined when nothing was found. Then no option is announced as active, and Enter is left
  // unclaimed.
  const highlighted = results[highlight];
  const highlightedId = highlighted && `${listId}-${highlighted.id}`;

  useEffect(() => {
    // The option never gets the focus from the arrow keys, so the browser would not scroll to it
    // by itself.
    if (highlightedId) document.getElementById(highlightedId)?.scrollIntoView({ block: 'nearest' });
  }, [highlightedId]);

  // Serves typing, the clear button and Escape. New text makes the remembered query void, and its
  // results start at the first. The clear button disappears with the query, so the focus has to be
  // put back in the field.
  function search(text: string) {
    setQuery(text);
    setLastQuery('');
    setHighlight(0);
    field.current?.focus();
  }

  function choose(id: SettingsLeafId, index: number) {
    setLastQuery(query);
    setQuery('');
    // Keeps the place of the chosen result for `goBack`.
    setHighlight(index);
    onChoose(id);
  }

  // Sets the query directly, since `search` would move the highlight back to 0.
  function goBack() {
    setQuery(lastQuery);
    field.current?.focus();
  }

  function handleKey(event: KeyboardEvent) {
    // With an empty query no key is claimed, so Escape can go on to close the dialog.
    if (!query || !takesKey(event)) return;
    // With two results the highlight goes 0, 1, 1. With none, the inner maximum holds it at 0
    // where length - 1 would give -1.
    if (event.key === 'ArrowDown') setHighlight(Math.min(highlight + 1, Math.max(results.length - 1, 0)));
    else if (event.key === 'ArrowUp') setHighlight(Math.max(highlight - 1, 0));
    else if (event.key === 'Enter' && highlighted) choose(highlighted.id, highlight);
    else if (event.key === 'Escape') search('');
    else return;
    // Reached only by a key that was acted on. The others keep their usual effect in the field.
    claimKey(event);
  }

  return (
    <>
      <TextField
        ref={field}
        type="search"
        role="combobox"
        icon={Search}
        placeholder="Search settings"
        aria-label="Search settings"
        aria-expanded={query !== ''}
        aria-controls={query ? listId : undefined}
        aria-activedescendant={highlightedId}
        value={query}
        onChange={search}
        onKeyDown={handleKey}
        trailing={
          query && (
            <IconButton
              icon={X}
              size="sm"
              label="Clear settings search"
              className={styles.clear}
              onClick={() => search('')}
            />
          )
        }
      />
      {!query && lastQuery && (
        <Button size="sm" icon={ArrowLeft} onClick={goBack}>
          Back to search results
        </Button>
      )}
      {query ? (
        <>
          <p role="status" className={`caption ${styles.count}`}>
            {results.length > 0 ? `${results.length} sections found` : 'No matching settings.'}
          </p>
          <div id={listId} role="listbox" aria-label="Settings search results">
            {results.map(({ id, label, group, description }, index) => (
              <ListRow
                key={id}
                id={`${listId}-${id}`}
                role="option"
                tabIndex={-1}
                label={label}
                detail={
                  <span className={styles.result}>
                    <span className="label">{SETTINGS_GROUPS.find((other) => other.id === group)?.label}</span>
                    {description}
                  </span>
                }
                selected={index === highlight}
                onMouseMove={() => setHighlight(index)}
                onClick={() => choose(id, index)}
              />
            ))}
          </div>
        </>
      ) : (
        children
      )}
    </>
  );
}
