// The small things that stand between messages.

import { X } from 'lucide-react';
import type { Chapter } from '#bridge';
import { classes, IconButton, StatusDot } from '#ui/kit';
import type { InlineNotice } from '#ui/state';
import { formatMessageTime } from '../message/labels';
import styles from './notices.module.css';

export function ChapterDivider({ chapter: { id, title, summary } }: { chapter: Chapter }) {
  return (
    // biome-ignore lint/a11y: an <hr> cannot hold the title, and a separator that cannot be moved has no value or focus.
    <div
      role="separator"
      className={styles.ruled}
      aria-label={`Chapter: ${title}`}
      title={summary ?? undefined}
      data-chapter-id={id}
    >
      <span className="label">{title}</span>
    </div>
  );
}

/** Mostly a few words, but also the summary of a compaction or the reason why a turn failed. */
export function SystemMarker({ content }: { content: string }) {
  return (
    <div role="note" className={styles.ruled}>
      <span className="hint">{content}</span>
    </div>
  );
}

export function TranscriptNotice({ notice, onDismiss }: { notice: InlineNotice; onDismiss(): void }) {
  return (
    <div className={classes('inline', styles.notice)} data-notice-id={notice.id}>
      <StatusDot tone="accent" />
      <span className={classes('caption truncate', styles.title)} title={notice.title}>
        {notice.title}
      </span>
      <span className="hint truncate" title={notice.message}>
        {notice.message}
      </span>
      <span className={classes('caption', styles.fixed)}>{formatMessageTime(notice.ts)}</span>
      <IconButton icon={X} size="sm" label="Dismiss notice" onClick={onDismiss} />
    </div>
  );
}
