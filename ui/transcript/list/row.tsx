/*
 * Renders one message with the markers that precede it. The role decides the content: a system
 * message is either a plain marker or the pill of a compression, anything else is a bubble. A pill
 * holds the messages that it replaced as rows of the same kind, so a summary that was later folded
 * itself appears as a pill inside another.
 */
import { memo } from 'react';
import type { Message } from '#bridge';
import { ErrorBoundary } from '#ui/kit';
import { useChatStore, useInlineNoticesStore } from '#ui/state';
import { MessageBubble } from '../message/message-bubble';
import { CompressedRegionPill } from '../notices/compressed-region';
import { ChapterDivider, SystemMarker, TranscriptNotice } from '../notices/markers';
import { isCompressedSummaryMessage } from '../notices/summary';
import styles from './list.module.css';
import type { Markers } from './placement';
import { TRANSCRIPT_TAIL } from './use-hidden-rows';

interface RowProps {
  message: Message;
  /** What stands before the message. */
  markers?: Markers;
  /** It is laid out only while it is near the view. A new row needs its true height at once, or the view would jump. */
  old?: boolean;
}

export const Row = memo(function Row({ message, markers, old }: RowProps) {
  // A message that fails to render is replaced within its own row, after its markers. A new
  // message object resets the boundary, so an update gets another try.
  return (
    <div className={styles.row} data-message-id={message.id} data-old={old || undefined}>
      {markers && <MarkerRows markers={markers} />}
      <ErrorBoundary what="This message" resetKey={message}>
        <RowContent message={message} />
      </ErrorBoundary>
    </div>
  );
});

export function MarkerRows({ markers }: { markers?: Markers }) {
  // Read without subscribing, since the action is needed but not the notices.
  const { dismiss } = useInlineNoticesStore.getState();
  return (
    <>
      {markers?.chapters.map((chapter) => (
        <ChapterDivider key={chapter.id} chapter={chapter} />
      ))}
      {markers?.notices.map((notice) => (
        <TranscriptNotice key={notice.id} notice={notice} onDismiss={() => dismiss(notice.conversationId, notice.id)} />
      ))}
    </>
  );
}

function RowContent({ message }: { message: Message }) {
  if (message.role !== 'system') return <MessageBubble message={message} />;
  if (!isCompressedSummaryMessage(message)) return <SystemMarker content={message.content} />;
  return (
    <CompressedRegionPill message={message}>
      <FoldedRows summaryId={message.id} />
    </CompressedRegionPill>
  );
}

/**
 * Searches the whole store, because the list above leaves these messages out. The first
 * `TRANSCRIPT_TAIL` rows are laid out at once, as they open right below the pill; later ones wait
 * until they are near the view.
 */
function FoldedRows({ summaryId }: { summaryId: string }) {
  return useChatStore((chat) => chat.messages)
    .filter((message) => message.compressedInto === summaryId)
    .map((message, index) => <Row key={message.id} message={message} old={index >= TRANSCRIPT_TAIL} />);
}
