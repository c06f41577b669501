// The real interface, with nothing but the transcript in the place of the task view.

import { useEffect } from 'react';
import { useChaptersStore, useChatStore } from '#ui/state';
import { FrameSlots } from '../../frame/app/slots';
import { MessageList } from './message-list';
import '../../main';

export * from '#ui/state';
export { scrollToChapter } from './scroll-to-chapter';

// Imports are evaluated before the body of a module, so `main` has already run when these two
// slots are filled.
FrameSlots.ApiKeyModal = () => null;
FrameSlots.ChatView = function TranscriptAlone() {
  const taskId = useChatStore((chat) => chat.activeConversationId);
  const { loadForConversation, applyMarked } = useChaptersStore.getState();
  useEffect(() => {
    if (taskId) void loadForConversation(taskId);
    // The returned function is the cleanup of the effect: a change of task drops the old listener
    // before a new one is added. Chapters are listened for even while no task is open.
    return window.api.session.onChapterMarked(applyMarked);
  }, [taskId, loadForConversation, applyMarked]);
  return (
    <main style={{ display: 'flex', flex: 1, flexDirection: 'column', minHeight: 0, background: 'var(--bg-primary)' }}>
      <MessageList />
    </main>
  );
};
