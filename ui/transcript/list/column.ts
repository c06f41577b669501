import { classes } from '#ui/kit';
import styles from './column.module.css';

/** Shared by the transcript and what stands below it, so that the messages and the composer line up. */
export const CHAT_COLUMN_CLASS = classes(styles.column);
