// The chat store with its events, and a bare composer.

import { StrictMode, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { draftOf, useComposerStore } from '../drafts';
import { useModelStore } from '../models';
import { useSettingsStore } from '../settings';
import { useToastStore } from '../toasts';
import { followChatEvents } from './events';
import { useChatStore } from './store';

export { useUiStore } from '../layout';
export { usePlanStore } from '../plan';
export { onTurnSettled } from './turns';
export { draftOf, useChatStore, useComposerStore, useModelStore, useSettingsStore };

/**
 * A function rather than a snapshot, so each call reads the state of that moment.
 */
export const chat = useChatStore.getState;
export const toasts = () => useToastStore.getState().history.map(({ message }) => message);
/**
 * Counted in the render bodies. Strict mode renders twice in development, so one update may add
 * more than one.
 */
export const renders = { transcript: 0, stream: 0 };

function Transcript() {
  const messages = useChatStore((state) => state.messages);
  // The values go unused, but subscribing makes this component render when they change. Streamed
  // text is left out, so a chunk by itself should raise only the stream count.
  useChatStore((state) => state.pendingAttachments);
  useChatStore((state) => state.toolCalls);
  renders.transcript++;
  return messages.slice(-20).map(({ id, content }) => <p key={id}>{content}</p>);
}

function Stream() {
  renders.stream++;
  return <output>{useChatStore((state) => state.streamingContent)}</output>;
}

function Composer() {
  const owner = useChatStore((state) => state.activeConversationId);
  const text = useComposerStore((state) => draftOf(owner, state).text);
  return (
    <input
      value={text}
      onChange={({ target }) => useComposerStore.getState().patch(owner, { text: target.value })}
      onKeyDown={({ nativeEvent: { key, isComposing } }) =>
        key === 'Enter' && !isComposing && chat().sendMessage(text, [], { fromComposer: true })
      }
    />
  );
}

function Page() {
  // The function returned by followChatEvents is the effect's cleanup. When strict mode mounts the
  // effect a second time, the first subscriptions have ended, so no event is handled twice.
  useEffect(followChatEvents, []);
  return (
    <>
      <Transcript />
      <Stream />
      <Composer />
    </>
  );
}

// The page is drawn only after all three loads have resolved, so the composer does not appear
// before then.
void Promise.all([
  useModelStore.getState().loadModels(),
  useSettingsStore.getState().loadSettings(),
  chat().loadConversations(),
]).then(() =>
  createRoot(document.getElementById('root')!).render(
    <StrictMode>
      <Page />
    </StrictMode>,
  ),
);
