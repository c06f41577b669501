import type { HTMLAttributes, Ref } from 'react';
import { classes } from '../styling';
import styles from './panel.module.css';

/** The props of a plain box that may be drawn as another element. */
export interface BoxProps extends HTMLAttributes<HTMLElement> {
  as?: 'div' | 'section' | 'article' | 'aside' | 'nav' | 'header' | 'footer' | 'li' | 'form';
  ref?: Ref<HTMLDivElement>;
}

export function Box({ as = 'div', ...rest }: BoxProps) {
  const Element = as as 'div';
  return <Element {...rest} />;
}

/** A side surface. Its children stand in a column. `highlighted` marks one among several. */
export function Panel({ highlighted, className, ...rest }: BoxProps & { highlighted?: boolean }) {
  return <Box className={classes(styles.panel, className)} data-highlighted={highlighted || undefined} {...rest} />;
}

/** A header row of buttons. `ruled` draws a hairline under it. */
export function Toolbar({ ruled, className, ...rest }: BoxProps & { ruled?: boolean }) {
  return <Box className={classes(styles.toolbar, className)} data-ruled={ruled || undefined} {...rest} />;
}
