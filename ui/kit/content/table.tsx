import type { ComponentProps } from 'react';
import { classes } from '../styling';
import styles from './table.module.css';

/** Takes the ordinary rows and cells of a table, and scrolls sideways where they do not fit. */
export function Table({ className, ...rest }: ComponentProps<'table'>) {
  return (
    <div className={classes(styles.scroller, className)}>
      <table className={styles.table} {...rest} />
    </div>
  );
}
