import type { ComponentProps } from 'react';
import { classes } from '../styling';
import styles from './markdown.module.css';

/** The look of prose: it styles the headings, lists, quotes and links among its children, and parses nothing. */
export function Markdown({ size, className, ...rest }: ComponentProps<'div'> & { size?: 'sm' }) {
  return <div className={classes(styles.markdown, className)} data-size={size} {...rest} />;
}

/** A path in prose that opens its file. Unlike a button it wraps with the text around it. */
export function FileRef({ onOpen, className, ...rest }: ComponentProps<'span'> & { onOpen(): void }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a file has no address for an anchor to name.
    <span
      role="link"
      tabIndex={0}
      className={classes(styles.fileRef, className)}
      onClick={(event) => {
        event.stopPropagation();
        onOpen();
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' && event.key !== ' ') return;
        event.preventDefault();
        onOpen();
      }}
      {...rest}
    />
  );
}
