import { memo } from 'react';
import type { Message } from '#bridge';
import { classes, ErrorBoundary } from '#ui/kit';
import { useChatStore, useInlineNoticesStore } from '#ui/state';
import { MessageBubble } from '../message/message-bubble';
import { CompressedRegionPill } from '../notices/compressed-region';
import { ChapterDivider, SystemMarker, TranscriptNotice } from '../notices/markers';
import { isCompressedSummaryMessage } from '../notices/summary';
import styles from './list.module.css';
import type { Markers, PlacedMarkers } from './placement';
import { TRANSCRIPT_SPACER_PX, TRANSCRIPT_TAIL } from './use-hidden-rows';

/** On every frame the browser checks each group for being near the view. For 5,000 single rows that takes 20 ms. */
const GROUP_SIZE = 16;

interface RowsProps {
  messages: Message[];
  /** How many of the first messages are left out. */
  hidden?: number;
  /** How many were put in front later. The groups are counted from behind those, so that no row changes its group. */
  prepended?: number;
  markers?: PlacedMarkers;
}

/** Old rows are laid out only near the view. The newest need their true height at once, or the view would jump. */
export function Rows({ messages, hidden = 0, prepended = 0, markers }: RowsProps) {
  const groups = [];
  const first = prepended + Math.floor((hidden - prepended) / GROUP_SIZE) * GROUP_SIZE;
  for (let start = first; start < messages.length; start += GROUP_SIZE) {
    const end = start + GROUP_SIZE;
    const group = messages.slice(Math.max(start, hidden), end);
    groups.push(
      <div
        key={start - prepended}
        className={classes(styles.group, end <= messages.length - TRANSCRIPT_TAIL && styles.old)}
        // Until it has been seen it is as high as its share of the spacer, so that revealing it moves nothing.
        style={{ containIntrinsicBlockSize: `auto ${group.length * TRANSCRIPT_SPACER_PX}px` }}
      >
        {group.map((message) => (
          <Row key={message.id} message={message} markers={markers?.get(message.id)} />
        ))}
      </div>,
    );
  }
  return <div>{groups}</div>;
}

const Row = memo(function Row({ message, markers }: { message: Message; markers?: Markers }) {
  return (
    <div data-message-id={message.id}>
      {markers && <MarkerRows markers={markers} />}
      <ErrorBoundary what="This message" resetKey={message}>
        <RowContent message={message} />
      </ErrorBoundary>
    </div>
  );
});

export function MarkerRows({ markers }: { markers?: Markers }) {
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

function FoldedRows({ summaryId }: { summaryId: string }) {
  const messages = useChatStore((chat) => chat.messages);
  return <Rows messages={messages.filter((message) => message.compressedInto === summaryId)} />;
}
