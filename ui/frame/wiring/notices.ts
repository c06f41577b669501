// What the back end has to tell the user, and what happens in a task outside its turns.

import type { AsyncEventNotice, Off } from '#bridge';
import { request, toast, useChatStore, useInlineNoticesStore } from '#ui/state';

const BACKGROUND_TOAST_MS = 6000;

const isOpenTask = (id: string) => id === useChatStore.getState().activeConversationId;

export function wireNotices(): Off[] {
  const { app, chat, loops, sessionsMessaging } = window.api;
  return [
    app.onError(({ message }) => toast.error(message)),
    app.onWarning(({ message }) => toast.warning(message)),
    chat.onAsyncEvent(presentAsyncNotification),
    sessionsMessaging.onIncoming(({ targetSessionId }) => {
      if (isOpenTask(targetSessionId)) toast.info('Incoming session message queued for the next turn');
    }),
    // A wake-up has added a message to its task.
    loops.onFired(({ wakeup }) => {
      const { reloadMessages, loadConversations } = useChatStore.getState();
      if (isOpenTask(wakeup.conversationId)) void reloadMessages(wakeup.conversationId);
      void loadConversations();
    }),
    loops.onLoopEvent(({ channel, payload }) => {
      if (channel === 'loop:iteration:start') void showIterationPrompt(payload.id);
    }),
  ];
}

/** An iteration has added its prompt to the loop's task. */
async function showIterationPrompt(loopId: string): Promise<void> {
  const loop = await request(window.api.loops.getLoop(loopId));
  if (loop.success && loop.data) await useChatStore.getState().reloadMessages(loop.data.conversationId);
}

/** A line in its task's transcript, and a toast when that task is not in view. */
function presentAsyncNotification({ id, conversationId, createdAt, ...event }: AsyncEventNotice): void {
  const notices = useInlineNoticesStore.getState();
  if (!id || !notices.acceptEvent(id)) return;
  const title = event.title.trim() || 'Background update';
  const message = event.message.trim() || 'Ready for the next turn';
  if (conversationId) notices.push({ id, conversationId, title, message, ts: createdAt });
  if (!isOpenTask(conversationId)) toast.info(`${title}: ${message}`, BACKGROUND_TOAST_MS);
}
