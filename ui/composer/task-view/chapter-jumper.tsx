/*
 * Lets the user find a chapter by title or summary and scrolls the transcript to it. A listener on
 * the window opens the dialog, which ranks the chapters of the store against the query on each
 * render. The focus stays in the text field while the arrows move a highlight by index, so row
 * ids, highlight and ranking must agree on the same order.
 */
import { type KeyboardEvent, useEffect, useId, useState } from 'react';
import type { Chapter } from '#bridge';
import {
  canHandleAppShortcut,
  claimKey,
  MenuRow,
  Modal,
  StateLine,
  shortcutContext,
  TextField,
  takesKey,
} from '#ui/kit';
import { useChaptersStore } from '#ui/state';
import { scrollToChapter } from '#ui/transcript';
import styles from './chapters.module.css';

/**
 * Other keys give `undefined`, which `handleKey` uses to tell Enter from the arrows.
 */
const ARROW_STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** Opens with Ctrl+G, or Cmd+G. With nothing to jump to, it still keeps the key from the browser's search bar. */
export function ChapterQuickJumper({ taskId }: { taskId: string | null }) {
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    function handleKey(event: globalThis.KeyboardEvent): void {
      const isShortcut = (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && /^g$/i.test(event.key);
      // The key is left alone when something else has taken it or the place it was pressed in
      // rules out app shortcuts.
      if (!isShortcut || !takesKey(event) || !canHandleAppShortcut(shortcutContext(event))) return;
      event.preventDefault();
      // The chapters are read at the moment of the key press, so the listener needs replacing only
      // when the task changes.
      setOpen(taskId !== null && useChaptersStore.getState().chapters.length > 0);
    }
    window.addEventListener('keydown', handleKey);
    return () => window.removeEventListener('keydown', handleKey);
  }, [taskId]);
  // Closing unmounts the dialog, so it opens with an empty query and the first row highlighted.
  return isOpen && <JumpDialog onClose={() => setOpen(false)} />;
}

function JumpDialog({ onClose }: { onClose(): void }) {
  const chapters = useChaptersStore((state) => state.chapters);
  const [query, setQuery] = useState('');
  const [highlighted, setHighlighted] = useState(0);
  const listId = useId();
  const rows = rankChapters(chapters, query);
  const highlightedId = `${listId}-${highlighted}`;
  // `void` discards the value, as an effect may return only a cleanup function or nothing.
  useEffect(() => void document.getElementById(highlightedId)?.scrollIntoView({ block: 'nearest' }), [highlightedId]);

  function jump(chapter?: Chapter): void {
    onClose();
    // Enter without a match comes here with no chapter and just closes the dialog.
    if (chapter) scrollToChapter(chapter.id);
  }

  function handleKey(event: KeyboardEvent): void {
    const step = ARROW_STEPS[event.key];
    // Keys other than the arrows and Enter go on to the text field, so typing still works.
    if (!takesKey(event) || (!step && event.key !== 'Enter')) return;
    claimKey(event);
    if (!step) jump(rows[highlighted]);
    else if (rows.length > 0) setHighlighted((highlighted + step + rows.length) % rows.length);
  }

  return (
    <Modal aria-label="Jump to chapter" placement="top" onClose={onClose}>
      <TextField
        autoFocus
        className={styles.query}
        role="combobox"
        aria-label="Jump to chapter"
        aria-expanded
        aria-controls={listId}
        aria-activedescendant={rows.length > 0 ? highlightedId : undefined}
        placeholder="Jump to chapter…"
        value={query}
        onChange={(text) => {
          setQuery(text);
          // The old index would point at some other chapter in the new ranking, or at none.
          setHighlighted(0);
        }}
        onKeyDown={handleKey}
      />
      <div id={listId} role="listbox" aria-label="Chapters" className={styles.list}>
        {rows.map((chapter, index) => (
          <MenuRow
            key={chapter.id}
            id={`${listId}-${index}`}
            role="option"
            tabIndex={-1}
            label={chapter.title}
            detail={chapter.summary}
            active={index === highlighted}
            aria-selected={index === highlighted}
            onMouseMove={() => setHighlighted(index)}
            onSelect={() => jump(chapter)}
          />
        ))}
      </div>
      {rows.length === 0 && <StateLine>No matches.</StateLine>}
      <p className={styles.keys}>↑ ↓ navigate · Enter jump · Esc close</p>
    </Modal>
  );
}

/** Best first; equals keep their order in time. */
function rankChapters(chapters: Chapter[], query: string): Chapter[] {
  const score = (chapter: Chapter) => matchScore(chapter, query.toLowerCase());
  // `filter` makes a new array, so sorting does not disturb the one in the store.
  return chapters.filter((chapter) => score(chapter) > 0).sort((a, b) => score(b) - score(a));
}

/**
 * An empty query is a prefix of every title, so all chapters score and are listed. With `test`,
 * the title `Test` gives 100, `Testing` 50, `Add tests` 10, and a match in the summary alone 1.
 */
function matchScore(chapter: Chapter, query: string): number {
  const title = chapter.title.toLowerCase();
  if (title === query) return 100;
  if (title.startsWith(query)) return 50;
  if (title.includes(query)) return 10;
  return chapter.summary?.toLowerCase().includes(query) ? 1 : 0;
}
