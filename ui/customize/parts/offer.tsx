/*
 * Lays out one offered item as a card: the name with its tags, the description and the source,
 * then the caller's button, and `children` below them all. It keeps no state, and what a click
 * does is up to the button passed in.
 */
import type { ReactNode } from 'react';
import { Card } from '#ui/kit';
import { CodeLine } from './labels';
import styles from './parts.module.css';

interface OfferProps {
  name: string;
  tags: ReactNode;
  /**
   * An empty description draws no paragraph, and the same holds for `source`.
   */
  description: string;
  /** A command line or a path. */
  source?: string;
  button: ReactNode;
  children?: ReactNode;
}

/** Something that a flow offers to add. */
export function Offer({ name, tags, description, source, button, children }: OfferProps) {
  return (
    <Card as="article" aria-label={name} className="stack">
      <div className={styles.offer}>
        <div className="stack" data-gap="2">
          <div className="inline wrap" data-gap="6">
            <span className="label truncate" title={name}>
              {name}
            </span>
            {tags}
          </div>
          {description && <p className="hint break">{description}</p>}
          {source && <CodeLine>{source}</CodeLine>}
        </div>
        {button}
      </div>
      {children}
    </Card>
  );
}
