// The answers of the open task with their cards, and below them whatever a test asks to be shown.

import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { create } from 'zustand';
import type { VisualizationState } from '#bridge';
import { useChat, useChatStore, useToastStore } from '#ui/state';
import { DocumentCardRow } from '../artifacts/document-card';
import { ArtifactEditorHost } from '../artifacts/editor/host';
import { VisualizationCardRow } from '../artifacts/visualization-card';
import { MarkdownRenderer } from './markdown-renderer';

export { useChatStore, useComposerStore, useSettingsStore, useUiStore } from '#ui/state';

/**
 * One case to show beside the open task. All but `visualizations` goes to the `MarkdownRenderer`
 * inside `#shown`; the visualizations get a card row of their own below it.
 */
interface Shown {
  content?: string;
  streaming?: boolean;
  /**
   * Gives code blocks their "Extract" button, which does nothing on a click while the chat store
   * has no active conversation.
   */
  sourceMessageId?: string;
  visualizations?: VisualizationState[];
}

const useShown = create<Shown>(() => ({}));

/**
 * Replaces the former case instead of merging into it: after `{ content: 'a', streaming: true }`,
 * showing `{ content: 'b' }` leaves `streaming` undefined. `flushSync` has React update the DOM
 * before this returns, but code colours still arrive later from the worker.
 */
export function show(shown: Shown): void {
  flushSync(() => useShown.setState(shown, true));
}

/** What `__openArtifact` was called with. */
export const openedArtifacts: string[][] = [];
// "Open artifact" buttons and research links call this global. Here it only records the pair, so a
// research report adds `['markdown', content]`.
window.__openArtifact = (type, source) => void openedArtifacts.push([type, source]);

function Page() {
  useChat();
  const { messages, streamingContent, streamingVisualizations } = useChatStore();
  // Before the first `show` the state is `{}`, so `content` falls back to an empty string.
  const { content = '', visualizations, ...renderer } = useShown();
  const toasts = useToastStore((store) => store.history);
  return (
    <main className="stack" style={{ maxWidth: 640, margin: '16px auto' }}>
      {messages
        .filter(({ role }) => role === 'assistant')
        .map((message) => (
          <div key={message.id} className="stack" data-stored>
            <MarkdownRenderer content={message.content} sourceMessageId={message.id} />
            <DocumentCardRow documents={message.documents} />
            <VisualizationCardRow visualizations={message.artifacts} />
          </div>
        ))}
      {streamingContent && <MarkdownRenderer content={streamingContent} streaming />}
      <VisualizationCardRow visualizations={streamingVisualizations} />
      <div id="shown">
        <MarkdownRenderer content={content} {...renderer} />
      </div>
      <VisualizationCardRow visualizations={visualizations} />
      {toasts.map(({ id, message }) => (
        <p key={id}>{message}</p>
      ))}
      <ArtifactEditorHost />
    </main>
  );
}

createRoot(document.getElementById('root')!).render(<Page />);
