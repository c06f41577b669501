/*
 * Draws the pieces of a unified diff: a hunk's header with its buttons, and single lines toned by
 * their sign.
 */
import type { ComponentProps, ReactNode } from 'react';
import { classes, type Tone } from '../styling';
import styles from './diff-hunk.module.css';

const TONES: Record<string, Tone> = { '+': 'success', '-': 'error' };

interface DiffHunkHeaderProps {
  /** The line that begins with "@@". */
  header: string;
  /** Small buttons. */
  actions?: ReactNode;
  className?: string;
}

export function DiffHunkHeader({ header, actions, className }: DiffHunkHeaderProps) {
  return (
    <div className={classes(styles.header, className)}>
      <code className="truncate" title={header}>
        {header}
      </code>
      {actions}
    </div>
  );
}

/** A line of a unified diff, with its sign. */
export function DiffLine({ line, className, ...rest }: ComponentProps<'div'> & { line: string }) {
  // The sign is optional, so the pattern matches any line. "+a" splits into "+" and "a"; a line
  // such as "\ No newline at end of file" has an empty sign, keeps its whole text and gets no
  // tone.
  const sign = /^[-+ ]?/.exec(line)?.[0] ?? '';
  return (
    <div className={classes(styles.line, className)} data-tone={TONES[sign]} {...rest}>
      <span className={styles.sign}>{sign || ' '}</span>
      {line.slice(sign.length)}
    </div>
  );
}
