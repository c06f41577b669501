// A diff of any size. Only the lines near the view are drawn, and a very long line is cut until it is asked for.

import { type CSSProperties, useMemo, useState } from 'react';
import { cutText } from '#bridge';
import { Button, DiffHunkHeader, DiffLine, Link, Pre, showInvisible, VirtualList } from '#ui/kit';
import { hunkAt, indexLines, lineAt } from './diffs';
import styles from './review.module.css';

const LINE_HEIGHT = 20;
const LONGEST_LINE_CHARS = 2000;

/** A row is the place in the text where its line begins. */
const idOf = (start: number) => start;

export function DiffLines({ text, onFix }: { text: string; onFix(hunk: string): void }) {
  const { starts, longest, hasHunks } = useMemo(() => indexLines(text), [text]);
  const [wholeRows, setWholeRows] = useState<number[]>([]);

  function draw(row: number) {
    const line = lineAt(text, row);
    if (line.startsWith('@@')) {
      const fix = (
        <Button size="sm" title="Send this hunk to the chat input" onClick={() => onFix(hunkAt(text, row))}>
          Fix this →
        </Button>
      );
      return <DiffHunkHeader className={styles.pinned} header={showInvisible(line)} actions={fix} />;
    }
    // The carriage return of a file with Windows line ends would be marked on every line.
    const start = showInvisible(cutText(line, LONGEST_LINE_CHARS).replace(/\r$/, ''));
    return (
      <>
        {hasHunks ? <DiffLine line={start} className={styles.line} /> : <div className={styles.plain}>{start}</div>}
        {line.length > LONGEST_LINE_CHARS && (
          <div className={styles.rest}>
            {wholeRows.includes(row) ? (
              <WholeLine text={line} />
            ) : (
              <Link size="sm" onClick={() => setWholeRows([...wholeRows, row])}>
                Show all
              </Link>
            )}
          </div>
        )}
      </>
    );
  }

  return (
    <VirtualList
      items={starts}
      idOf={idOf}
      rowHeight={LINE_HEIGHT}
      className={styles.lines}
      // As wide as the longest line, whichever lines are drawn.
      style={{ '--columns': Math.min(longest, LONGEST_LINE_CHARS) } as CSSProperties}
      role="group"
      aria-label="Diff lines"
      tabIndex={0}
    >
      {draw}
    </VirtualList>
  );
}

function WholeLine({ text }: { text: string }) {
  return <Pre>{useMemo(() => showInvisible(text), [text])}</Pre>;
}
