import type { ComponentProps, ReactNode } from 'react';
import { classes, type Tone } from '../styling';
import styles from './diff-hunk.module.css';

const TONES: Record<string, Tone> = { '+': 'success', '-': 'error' };

interface DiffHunkProps {
  /** The line that begins with "@@". */
  header?: string;
  /** Small buttons for the header. */
  actions?: ReactNode;
  /** Lines of a unified diff, each with its sign. */
  lines: readonly string[];
  className?: string;
}

/** A diff too long to draw at once is put together from `DiffHunkHeader` and `DiffLine`. */
export function DiffHunk({ header, actions, lines, className }: DiffHunkProps) {
  return (
    <div className={className}>
      {header && <DiffHunkHeader header={header} actions={actions} />}
      <div className={styles.lines}>
        {lines.map((line, index) => (
          <DiffLine key={index} line={line} />
        ))}
      </div>
    </div>
  );
}

export function DiffHunkHeader({ header, actions, className }: Omit<DiffHunkProps, 'lines'>) {
  return (
    <div className={classes(styles.header, className)}>
      <code className="truncate" title={header}>
        {header}
      </code>
      {actions}
    </div>
  );
}

export function DiffLine({ line, className, ...rest }: ComponentProps<'div'> & { line: string }) {
  const sign = /^[-+ ]?/.exec(line)?.[0] ?? '';
  return (
    <div className={classes(styles.line, className)} data-tone={TONES[sign]} {...rest}>
      <span className={styles.sign}>{sign || ' '}</span>
      {line.slice(sign.length)}
    </div>
  );
}
