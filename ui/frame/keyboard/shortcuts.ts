import type { Off } from '#bridge';
import { canHandleAppShortcut, shortcutContext, takesKey } from '#ui/kit';
import { executeCommand, shortcutCommand, useChatStore, useSessionsStore, useUiStore } from '#ui/state';

/** On the window, a key has passed the focused control and every overlay. */
export function wireKeyboardShortcuts(): Off {
  window.addEventListener('keydown', handleKey);
  return () => window.removeEventListener('keydown', handleKey);
}

function handleKey(event: KeyboardEvent): void {
  if (!takesKey(event) || event.repeat) return;
  const command = shortcutCommand(event);
  if (command && canHandleAppShortcut(shortcutContext(event))) {
    event.preventDefault();
    void executeCommand(command, 'shortcut');
  } else if (!command && event.key === 'Escape') {
    const act = escapeAction(event);
    if (act) event.preventDefault();
    act?.();
  }
}

function escapeAction(event: KeyboardEvent): (() => void) | undefined {
  // An overlay takes its own Escape. While it still loads, only its flag tells that the key is meant for it.
  const ui = useUiStore.getState();
  if (ui.settingsOpen || ui.customizeOpen || ui.quickOpenVisible || ui.workflowPaletteVisible || ui.memoryOpen) return;
  if (ui.worktreeModalOpen) return ui.closeWorktreeModal;

  const context = shortcutContext(event);
  if (!canHandleAppShortcut(context)) return;
  const { isStreaming, cancelStream } = useChatStore.getState();
  if (isStreaming) return cancelStream;
  const { query, setQuery } = useSessionsStore.getState();
  if (query && !context.editable) return () => setQuery('');
}
