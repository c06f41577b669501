import { useVirtualizer } from '@tanstack/react-virtual';
import { useMemo, useRef } from 'react';
import type { Fields } from '#bridge';
import { Table } from '#ui/kit';
import styles from './previews.module.css';

interface TableVisualization {
  columns: { key: string; label: string }[];
  rows: Fields[];
}

const ROW_HEIGHT = 29;
const MAX_COLUMN_CHARACTERS = 40;
/** Room for the cell's padding, and for letters that are wider than a digit. */
const SPARE_CHARACTERS = 4;

function parseTableVisualization(content: string): TableVisualization {
  const table = JSON.parse(content);
  if (!Array.isArray(table?.columns) || !Array.isArray(table.rows)) throw new Error('Invalid table visualization');
  return table;
}

const cellText = (row: Fields, key: string) => (Object.hasOwn(row, key) ? String(row[key] ?? '') : '');

/** Draws only the rows in view, because a table may have 5,000 of them with 50 cells each. */
export function TablePreview({ content }: { content: string }) {
  const { columns, rows } = useMemo(() => parseTableVisualization(content), [content]);
  // The widths come from all rows, so that the columns stand still while the rows in view change.
  const widths = useMemo(
    () =>
      columns.map(({ key, label }) => {
        const longest = rows.reduce((most, row) => Math.max(most, cellText(row, key).length), label.length);
        return `${Math.min(longest, MAX_COLUMN_CHARACTERS) + SPARE_CHARACTERS}ch`;
      }),
    [columns, rows],
  );

  const table = useRef<HTMLTableElement>(null);
  const list = useVirtualizer({
    count: rows.length,
    getScrollElement: () => table.current?.parentElement ?? null,
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
  });
  const inView = list.getVirtualItems();

  return (
    <Table ref={table} className={styles.table} aria-rowcount={rows.length + 1}>
      <colgroup>
        {columns.map(({ key }, index) => (
          <col key={key} style={{ width: widths[index] }} />
        ))}
      </colgroup>
      <thead>
        <tr>
          {columns.map(({ key, label }) => (
            <th key={key}>{label}</th>
          ))}
        </tr>
      </thead>
      <tbody>
        <Gap height={inView[0]?.start ?? 0} />
        {inView.map(({ index }) => (
          <tr key={index} ref={list.measureElement} data-index={index} aria-rowindex={index + 2}>
            {columns.map(({ key }) => (
              <td key={key}>{cellText(rows[index] ?? {}, key)}</td>
            ))}
          </tr>
        ))}
        <Gap height={list.getTotalSize() - (inView.at(-1)?.end ?? 0)} />
      </tbody>
    </Table>
  );
}

/** Takes the room of the rows that are not drawn. */
function Gap({ height }: { height: number }) {
  return height > 0 && <tr style={{ height }} />;
}
