/*
 * Gives each memory type its tab label and its badge tone; the `Record` types make the compiler
 * demand both for a new type. The badge prints the raw type, such as `user`.
 */
import type { MemoryType } from '#bridge';
import { Badge, classes, type Tone } from '#ui/kit';
import styles from './memory.module.css';

export const MEMORY_TYPE_LABELS: Record<MemoryType, string> = {
  user: 'User',
  feedback: 'Feedback',
  project: 'Project',
  reference: 'Reference',
};

const TONES: Record<MemoryType, Tone> = { user: 'info', feedback: 'warning', project: 'success', reference: 'secret' };

export function MemoryTypeBadge({ type, className }: { type: MemoryType; className?: string }) {
  return (
    <Badge tone={TONES[type]} className={classes(styles.type, className)}>
      {type}
    </Badge>
  );
}
