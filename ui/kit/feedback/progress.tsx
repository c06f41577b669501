import { classes, type Tone } from '../styling';
import styles from './progress.module.css';

/** A wait of unknown length. It needs a label unless a text beside it says the same. */
export function Spinner({ label, className }: { label?: string; className?: string }) {
  return <span className={classes(styles.spinner, className)} {...(label && { role: 'img', 'aria-label': label })} />;
}

interface ProgressProps {
  label: string;
  /** From 0 to 100. */
  percent: number;
  tone?: Tone;
  className?: string;
}

export function Progress({ label, percent, tone = 'accent', className }: ProgressProps) {
  const shown = Math.min(100, Math.max(0, percent || 0));
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={Math.round(shown)}
      className={classes(styles.progress, className)}
      data-tone={tone}
    >
      <div style={{ width: `${shown}%` }} />
    </div>
  );
}
