import type { KeyboardEvent } from 'react';
import { claimKey } from '#ui/kit';
import { type DraftOwner, useChatStore } from '#ui/state';
import { isCaretOnFirstRow, type MessageField } from './field';
import { useTaskState } from './use-task-state';

/**
 * Browsing the task's earlier prompts with the arrow keys. A recalled prompt only covers the draft, and replaces it
 * when it is edited or sent. So neither a task switch nor quitting can lose the draft.
 */
export function usePromptRecall(owner: DraftOwner) {
  const [browsing, setBrowsing] = useTaskState<{ prompts: string[]; index: number }>(owner);

  function handleKey(event: KeyboardEvent<MessageField>): void {
    const { key, shiftKey, ctrlKey, altKey, metaKey } = event;
    if (shiftKey || ctrlKey || altKey || metaKey) return;
    if (key === 'ArrowUp' && (browsing || isCaretOnFirstRow(event.currentTarget))) {
      const { prompts, index } = browsing ?? { prompts: useChatStore.getState().getRecentUserPrompts(), index: -1 };
      if (prompts.length === 0) return;
      claimKey(event);
      setBrowsing({ prompts, index: Math.min(index + 1, prompts.length - 1) });
    } else if (browsing && (key === 'ArrowDown' || key === 'Escape')) {
      claimKey(event);
      setBrowsing(key === 'ArrowDown' && browsing.index > 0 ? { ...browsing, index: browsing.index - 1 } : null);
    }
  }

  return { prompt: browsing?.prompts[browsing.index], handleKey, end: () => setBrowsing(null) };
}
