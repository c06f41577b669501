import { errorMessage } from '#bridge';
import { useChatStore } from '../chat';
import { useNavHistoryStore } from '../nav-history';
import { toast } from '../toasts';

let stepping = false;

/** Opens the task that was visited before or after this one. A second press during the step does nothing. */
export async function navigateTaskHistory(direction: 'back' | 'forward'): Promise<void> {
  if (stepping) return;
  stepping = true;
  try {
    // This drops the deleted tasks from the history.
    await useChatStore.getState().loadConversations();
    await selectUnrecorded(direction);
  } catch (error) {
    toast.error(errorMessage(error) || 'Could not navigate task history');
  } finally {
    stepping = false;
  }
}

/** The replay ends before the task has loaded: a task that the user opens meanwhile is a real visit. */
function selectUnrecorded(direction: 'back' | 'forward'): Promise<void> | undefined {
  const history = useNavHistoryStore.getState();
  const id = direction === 'back' ? history.goBack() : history.goForward();
  if (!id) return;
  history.startReplay();
  const selection = useChatStore.getState().selectConversation(id);
  history.endReplay();
  return selection;
}
