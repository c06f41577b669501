// What the user does outside the window: in the tray, with a global shortcut, on a system notification.

import type { NotificationClick, Off } from '#bridge';
import { commandById, executeCommand, requestOrToast, toast, useChatStore, useUiStore } from '#ui/state';

/**
 * Accepts a short and a long form and captures what follows: "conversation:42" gives "42". An
 * empty id does not match.
 */
const TASK_LINK = /^(?:conversation:|oskavel:\/\/conversation\/)(.+)$/;

/**
 * Connects the three sources and returns the functions that disconnect them.
 */
export function wireDesktop(): Off[] {
  const { notifications, shortcuts, tray } = window.api;
  return [
    tray.onNewConversation(() => void executeCommand(commandById('task.new'))),
    shortcuts.onCopyLastAssistant(copyLastAnswer),
    notifications.onClicked(openLinkedTask),
  ];
}

async function copyLastAnswer(): Promise<void> {
  // Searches from the end, so a user message after the last answer does not matter.
  const answer = useChatStore.getState().messages.findLast(({ role }) => role === 'assistant');
  if (!answer) return toast.warning('No assistant message to copy.');
  const copied = await requestOrToast(window.api.clipboard.writeText(answer.content), 'Copy failed');
  if (copied.success) toast.success('Last assistant message copied.');
}

function openLinkedTask({ deepLink }: NotificationClick): void {
  // A notification without a link, or with one of another form, gives undefined here, and the
  // click then leaves the view as it is.
  const taskId = deepLink?.match(TASK_LINK)?.[1];
  if (!taskId) return;
  // Either would cover the task.
  useUiStore.getState().closeCustomize();
  useUiStore.getState().closeProjectView();
  void useChatStore.getState().selectConversation(taskId);
}
