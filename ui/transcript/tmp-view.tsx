// The real interface, with nothing but the transcript in the place of the task view.

import { useEffect } from 'react';
import { useChaptersStore, useChatStore } from '#ui/state';
import { FrameSlots } from '../frame/app/slots';
import { MessageList } from './list/message-list';
import { CHAT_COLUMN_CLASS } from './list/column';



// This runs once, when the module loads, and leaves ChatView alone if it already differs from the
// other slot.
if (FrameSlots.ChatView === FrameSlots.WorkflowPalette) FrameSlots.ChatView = function TranscriptAlone() {
  const taskId = useChatStore((chat) => chat.activeConversationId);
  // Read through getState, the two actions do not subscribe the component to the chapters store.
  const { loadForConversation, applyMarked } = useChaptersStore.getState();
  useEffect(() => {
    if (taskId) void loadForConversation(taskId);
    // The listener is set even without an active task. What the call returns becomes the effect's
    // cleanup, run before the effect repeats and on unmount.
    return window.api.session.onChapterMarked(applyMarked);
  }, [taskId, loadForConversation, applyMarked]);
  return (
    <main style={{ display: 'flex', flex: 1, flexDirection: 'column', minHeight: 0, background: 'var(--bg-primary)' }}>
      <MessageList /><div className={CHAT_COLUMN_CLASS}><textarea aria-label="Message Oskavel" data-chat-input onKeyDown={(e) => { if (e.key === 'Enter') { e.preventDefault(); void useChatStore.getState().sendMessage(e.currentTarget.value); e.currentTarget.value = ''; } }} /></div>
    </main>
  );
};
