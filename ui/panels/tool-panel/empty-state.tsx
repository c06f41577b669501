/*
 * Lays out a heading that fills the space given to it, with an icon, a paragraph and an action
 * only where the caller passes them.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { StateLine } from '#ui/kit';
import styles from './body.module.css';

interface PanelEmptyStateProps {
  icon?: LucideIcon;
  title: string;
  body?: string;
  action?: ReactNode;
}

export function PanelEmptyState({ icon, title, body, action }: PanelEmptyStateProps) {
  return (
    <StateLine fill icon={icon} action={action}>
      <h2 className={styles.emptyTitle}>{title}</h2>
      {body && <p className={styles.emptyBody}>{body}</p>}
    </StateLine>
  );
}
