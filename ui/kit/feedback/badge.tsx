import type { ComponentProps } from 'react';
import { classes, type Tone } from '../styling';
import styles from './badge.module.css';

interface BadgeProps extends ComponentProps<'span'> {
  tone?: Tone;
  variant?: 'count' | 'outline' | 'active';
  /** A tile for a letter ("sm") or a file type ("lg"). */
  square?: 'sm' | 'lg';
}

export function Badge({ tone = 'muted', variant, square, className, ...rest }: BadgeProps) {
  return (
    <span
      className={classes(styles.badge, className)}
      data-tone={tone}
      data-variant={variant}
      data-square={square}
      {...rest}
    />
  );
}

interface StatusDotProps {
  tone?: Tone;
  /** For work that is running. */
  pulse?: boolean;
  hollow?: boolean;
  /** Needed unless a word beside the dot says the same. */
  label?: string;
  className?: string;
}

export function StatusDot({ tone = 'muted', pulse, hollow, label, className }: StatusDotProps) {
  return (
    <span
      className={classes(styles.dot, pulse && 'pulse', className)}
      data-tone={tone}
      data-hollow={hollow || undefined}
      {...(label && { role: 'img', 'aria-label': label, title: label })}
    />
  );
}
