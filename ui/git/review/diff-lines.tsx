// A diff of any size. Only the lines near the view are drawn, and a very long line is cut until it is asked for.

import { type CSSProperties, useMemo, useState } from 'react';
import { cutText } from '#bridge';
import { Button, DiffHunkHeader, DiffLine, Link, Pre, showInvisible, VirtualList } from '#ui/kit';
import { type Hunk, parseHunks } from './diffs';
import styles from './review.module.css';

const LINE_HEIGHT = 20;
const LONGEST_LINE_CHARS = 2000;

interface Row {
  index: number;
  text: string;
  /** On the row that heads it. */
  hunk?: Hunk;
}

const idOf = ({ index }: Row) => String(index);

export function DiffLines({ text, onFix }: { text: string; onFix(hunk: Hunk): void }) {
  const { rows, columns, hasHunks } = useMemo(() => layOut(text), [text]);
  const [wholeRows, setWholeRows] = useState<Row[]>([]);

  function draw(row: Row) {
    const { hunk } = row;
    if (hunk) {
      const fix = (
        <Button size="sm" title="Send this hunk to the chat input" onClick={() => onFix(hunk)}>
          Fix this →
        </Button>
      );
      return <DiffHunkHeader className={styles.pinned} header={showInvisible(hunk.header)} actions={fix} />;
    }
    // The carriage return of a file with Windows line ends would be marked on every line.
    const start = showInvisible(cutText(row.text, LONGEST_LINE_CHARS).replace(/\r$/, ''));
    return (
      <>
        {hasHunks ? <DiffLine line={start} className={styles.line} /> : <div className={styles.plain}>{start}</div>}
        {row.text.length > LONGEST_LINE_CHARS && (
          <div className={styles.rest}>
            {wholeRows.includes(row) ? (
              <WholeLine text={row.text} />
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
      items={rows}
      idOf={idOf}
      rowHeight={LINE_HEIGHT}
      className={styles.lines}
      style={{ '--columns': columns } as CSSProperties}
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

/** `columns` is the width of the widest line, so that the box keeps its width whichever lines are drawn. */
function layOut(diff: string): { rows: Row[]; columns: number; hasHunks: boolean } {
  const hunks = parseHunks(diff);
  const rows: Row[] = [];
  let columns = 0;
  function addLine(text: string): void {
    rows.push({ index: rows.length, text });
    columns = Math.max(columns, Math.min(text.length, LONGEST_LINE_CHARS));
  }
  for (const hunk of hunks) {
    rows.push({ index: rows.length, text: hunk.header, hunk });
    hunk.lines.forEach(addLine);
  }
  if (hunks.length === 0) diff.split('\n').forEach(addLine);
  return { rows, columns, hasHunks: hunks.length > 0 };
}
