import { useState } from 'react';
import { ErrorBoundary } from '#ui/kit';
import { useChatStore } from '#ui/state';
import { DocumentCardRow } from '../artifacts/document-card';
import { VisualizationCardRow } from '../artifacts/visualization-card';
import { StreamingText } from '../message/streaming-text';

/** What the running round has brought so far. */
export function StreamingArea() {
  const shown = useChatStore(
    (chat) => chat.isStreaming && Boolean(chat.streamStartedAt || chat.streamingContent || chat.streamingReasoning),
  );
  const documents = useChatStore((chat) => chat.streamingDocuments);
  const visualizations = useChatStore((chat) => chat.streamingVisualizations);
  if (!shown) return null;
  return (
    <div className="stack" data-gap="12" data-streaming>
      <LatestText />
      <DocumentCardRow documents={documents} />
      <VisualizationCardRow visualizations={visualizations} />
    </div>
  );
}

/** The only part of the transcript that a chunk redraws. */
function LatestText() {
  const content = useChatStore((chat) => chat.streamingContent);
  const reasoning = useChatStore((chat) => chat.streamingReasoning);
  return (
    <ErrorBoundary what="This message" resetKey={content}>
      <StreamingText content={content} reasoning={reasoning} />
    </ErrorBoundary>
  );
}

/** A screen reader would stutter through text that streams, so it is told only of the end. */
export function TurnEndAnnouncement() {
  const isStreaming = useChatStore((chat) => chat.isStreaming);
  const [hasStreamed, setHasStreamed] = useState(false);
  if (isStreaming && !hasStreamed) setHasStreamed(true);
  return (
    <div className="visually-hidden" aria-live="polite">
      {hasStreamed && !isStreaming && 'The turn has ended.'}
    </div>
  );
}
