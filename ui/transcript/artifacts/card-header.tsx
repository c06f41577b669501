/*
 * Draws the top line of an artifact card: a tinted icon, the name above its facts, and the buttons
 * pushed to the end.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { classes, Icon } from '#ui/kit';
import styles from './cards.module.css';

interface CardHeaderProps {
  icon: LucideIcon;
  tint: string;
  name: string;
  facts: string[];
  /** The buttons. */
  children: ReactNode;
}

/**
 * A long name is cut, so the title holds it in full. The facts ['a', 'b'] read "a · b".
 */
export function CardHeader({ icon, tint, name, facts, children }: CardHeaderProps) {
  return (
    <div className={classes('inline wrap', styles.header)}>
      <span className="inline" style={{ color: tint }}>
        <Icon icon={icon} />
      </span>
      <div className={styles.name}>
        <div className="label truncate" title={name}>
          {name}
        </div>
        <div className="caption truncate">{facts.join(' · ')}</div>
      </div>
      <div className="inline push" data-gap="2">
        {children}
      </div>
    </div>
  );
}
