/*
 * Joins the stores with the layout of the transcript. Messages folded into a summary are left out,
 * the oldest of the remaining rows may be held back behind a spacer, and chapters and notices are
 * placed by time between the rows. The scrolling is handled outside React, by a helper that gets
 * the three elements once they exist.
 */
import { memo, useLayoutEffect, useMemo, useRef } from 'react';
import { classes } from '#ui/kit';
import { useChaptersStore, useChatStore, useInlineNoticesStore } from '#ui/state';
import { InlineApprovalQueue } from '../approvals/approval-queue';
import { DeepResearchBanner } from '../notices/research-banner';
import { CHAT_COLUMN_CLASS } from './column';
import styles from './list.module.css';
import { placeMarkers } from './placement';
import { MarkerRows, Rows } from './rows';
import { stickToBottom } from './stick-to-bottom';
import { StreamingArea, TurnEndAnnouncement } from './streaming-area';
import { TRANSCRIPT_SPACER_PX, useHiddenRows } from './use-hidden-rows';

/** The transcript of the open task, as the child of a flex column. Every task starts afresh, at its newest row. */
export const MessageList = memo(function MessageList() {
  const taskId = useChatStore((chat) => chat.activeConversationId);
  // The key makes React build a new transcript for each task, so neither the scroll position nor
  // the hidden rows carry over.
  return taskId && <Transcript key={taskId} taskId={taskId} />;
});

function Transcript({ taskId }: { taskId: string }) {
  const area = useRef<HTMLElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const approvals = useRef<HTMLDivElement>(null);
  const messages = useChatStore((chat) => chat.messages);
  const chapters = useChaptersStore((store) => store.chapters);
  // May be undefined. The empty list is filled in below, because a new array from the selector
  // would look like a change each time.
  const notices = useInlineNoticesStore((store) => store.byConv[taskId]);

  const rows = useMemo(() => messages.filter((message) => !message.compressedInto), [messages]);
  const markers = useMemo(() => {
    const ownChapters = chapters.filter((chapter) => chapter.conversationId === taskId);
    return placeMarkers(messages, { chapters: ownChapters, notices: notices ?? [] });
  }, [messages, chapters, notices, taskId]);
  const { hidden, prepended } = useHiddenRows(rows, area);

  // Runs before the first paint, so the view is not seen at its top first. The function it returns
  // undoes the work on unmount.
  useLayoutEffect(() => {
    if (!area.current || !content.current || !approvals.current) return;
    return stickToBottom(area.current, content.current, approvals.current);
  }, []);

  // Markers newer than every message have no row to precede, and so follow the last one. The
  // spacer stands in for the hidden rows: 164 of them at 72 pixels take 11808.
  return (
    <section ref={area} className={styles.transcript} aria-label="Transcript">
      <div ref={content} className={classes(CHAT_COLUMN_CLASS, styles.content)}>
        <DeepResearchBanner conversationId={taskId} />
        {hidden > 0 && <div className={styles.spacer} style={{ height: hidden * TRANSCRIPT_SPACER_PX }} aria-hidden />}
        <Rows messages={rows} hidden={hidden} prepended={prepended} markers={markers} />
        <MarkerRows markers={markers.get(undefined)} />
        <InlineApprovalQueue ref={approvals} conversationId={taskId} />
        <StreamingArea />
        <TurnEndAnnouncement />
      </div>
    </section>
  );
}
