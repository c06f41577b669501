import type { ReactNode } from 'react';
import { classes } from '../styling';
import styles from './code-block.module.css';

interface CodeBlockProps {
  language?: ReactNode;
  /** Small quiet buttons for the header. */
  actions?: ReactNode;
  /** One button, as wide as the box. */
  footer?: ReactNode;
  className?: string;
  /** The code: plain text, or the spans of a highlighter. */
  children: ReactNode;
}

/** The box around code. It is dark in both modes, because the highlighter has one theme. */
export function CodeBlock({ language, actions, footer, className, children }: CodeBlockProps) {
  return (
    <div className={classes(styles.codeBlock, className)}>
      {(language || actions) && (
        <div className={styles.header}>
          <span className="truncate">{language}</span>
          {actions}
        </div>
      )}
      <pre>
        <code>{children}</code>
      </pre>
      {footer && <div className={styles.footer}>{footer}</div>}
    </div>
  );
}
