/*
 * Shows changed files as one virtual list, grouped under headings with the staged ones first. The
 * file records are flattened into rows, and a click on a row or its buttons goes to the review
 * object. When that brings new records, the rows are built again, unchanged ones are not redrawn,
 * and a focus lost with its row is put back nearby.
 */
import { Minus, Plus, X } from 'lucide-react';
import { memo, useEffect, useMemo, useRef } from 'react';
import type { GitFileStatus } from '#bridge';
import { IconButton, ListRow, SectionHeader, showInvisible, VirtualList } from '#ui/kit';
import { statusLabel } from './diffs';
import type { LocalReview, Selection } from './local-review';
import styles from './review.module.css';

/**
 * `staged` is the group of the row. A file with changes of both kinds has two rows, one with true
 * and one with false.
 */
type FileRow = { id: string; file: GitFileStatus; staged: boolean };
type Row = FileRow | { id: string; heading: string };

const ROW_HEIGHT = 28;
const idOf = ({ id }: Row) => id;

interface ChangedFilesProps {
  files: GitFileStatus[];
  selection: Selection | null;
  review: LocalReview;
}

export function ChangedFiles({ files, selection, review }: ChangedFilesProps) {
  // The focus effect runs when this array changes, so it must stay the same array between renders
  // with the same files.
  const rows = useMemo(() => rowsOf(files), [files]);
  const rememberFocus = useFocusKeeper(rows);
  return (
    <VirtualList
      items={rows}
      idOf={idOf}
      rowHeight={ROW_HEIGHT}
      className={styles.list}
      role="group"
      aria-label="Changed files"
      onFocus={({ target, currentTarget }) => rememberFocus(currentTarget, target)}
    >
      {(row) =>
        'heading' in row ? (
          <SectionHeader heading="h3" label={row.heading} />
        ) : (
          <ChangedFile
            {...row.file}
            staged={row.staged}
            selected={selection?.path === row.file.path && selection.staged === row.staged}
            review={review}
          />
        )
      }
    </VirtualList>
  );
}

function rowsOf(files: GitFileStatus[]): Row[] {
  function group(title: string, staged: boolean, belongs: (file: GitFileStatus) => boolean): Row[] {
    // The title in the id keeps the two rows of one file apart: "Staged/a.sql" and
    // "Changes/a.sql".
    const rows = files.filter(belongs).map((file) => ({ id: `${title}/${file.path}`, file, staged }));
    return rows.length > 0 ? [{ id: title, heading: `${title} (${rows.length})` }, ...rows] : [];
  }
  return [
    ...group('Staged', true, (file) => file.staged),
    ...group('Changes', false, (file) => file.unstaged || !file.staged),
  ];
}

/** A row that changes its group takes the focus with it. The row that moves into its place gets it instead. */
function useFocusKeeper(rows: Row[]) {
  const last = useRef<{ list: Element; control: Element; index: number }>(undefined);

  useEffect(() => {
    // The browser gives the focus to the body when the focused element is removed. Any other
    // active element means the user has moved on.
    if (!last.current || last.current.control.isConnected || document.activeElement !== document.body) return;
    const { list, index } = last.current;
    // With a and b under "Changes", b has index 2. Once b is staged, index 2 is the "Changes"
    // heading, which has no button, so index 3, now a, gets the focus.
    const buttons = [index, index + 1, index - 1].map((near) => list.querySelector(`[data-index="${near}"] button`));
    buttons.find((button) => button instanceof HTMLElement)?.focus({ preventScroll: true });
  }, [rows]);

  return (list: Element, control: Element) => {
    last.current = { list, control, index: Number(control.closest<HTMLElement>('[data-index]')?.dataset.index) };
  };
}

/** `staged` names the group of this row. */
type ChangedFileProps = GitFileStatus & { selected: boolean; review: LocalReview };

// Every status brings new records. Given their fields, only the rows that differ are drawn again.
const ChangedFile = memo(function ChangedFile({ selected, review, ...file }: ChangedFileProps) {
  const { path, staged } = file;
  const { letter, tone } = statusLabel(file);
  // An untracked file has "?" as its index letter and is not offered a discard.
  const actions = staged ? (
    <IconButton size="sm" icon={Minus} label="Unstage" onClick={() => review.unstage(path)} />
  ) : (
    <>
      <IconButton size="sm" icon={Plus} label="Stage" onClick={() => review.stage(path)} />
      {file.indexStatus !== '?' && (
        <IconButton size="sm" icon={X} label="Discard changes" onClick={() => review.askToDiscard(path)} />
      )}
    </>
  );
  return (
    <ListRow
      label={showInvisible(path)}
      leading={
        <span className={styles.letter} data-tone={tone}>
          {letter}
        </span>
      }
      selected={selected}
      actions={actions}
      onClick={() => review.select({ path, staged })}
    />
  );
});
