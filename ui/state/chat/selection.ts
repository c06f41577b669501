// Opening a task. Its answers count only while the user has not moved on, not even away and back.

import type { Message } from '#bridge';
import { useNavHistoryStore } from '../nav-history';
import { usePlanStore } from '../plan';
import { request } from '../request';
import { getRecentUserPromptsFrom } from './input';
import { waitingSend } from './pending-sends';
import { NO_TASK, type Slice, withMessage } from './record';
import { runningFields } from './rounds';
import { hydrateToolHistory, mergeToolHistory } from './tool-history';
import { getConversationFollowUpState } from './turn-state';

export interface SelectionActions {
  /** Resolves when all of the task has loaded. Selecting the open task does nothing, unless its load has failed. */
  selectConversation(id: string): Promise<void>;
  /** Reads the messages again, if this task is selected. */
  reloadMessages(id: string): Promise<void>;
  /** A new list with every call, so not for a selector. */
  getRecentUserPrompts(limit?: number): string[];
}

/** A hidden window gets no animation frames. */
const PAINT_LIMIT_MS = 100;
/** A long task in one answer holds up the back end and the window for a second. Its newest page shows first. */
const PAGE_SIZE = 500;

export const selectionSlice: Slice<SelectionActions> = (set, get, store) => {
  let selectionGeneration = 0;
  store.subscribe((state, before) => {
    if (state.activeConversationId !== before.activeConversationId) selectionGeneration++;
  });

  function showLoading(id: string): void {
    const { conversations, turnControlByConversation, activeModel } = get();
    usePlanStore.getState().clear();
    set({
      ...NO_TASK,
      ...runningFields(id, getConversationFollowUpState(turnControlByConversation, id)),
      activeConversationId: id,
      activeModel: conversations.find((task) => task.id === id)?.model ?? activeModel,
      messagesLoading: true,
      toolHistoryLoading: true,
    });
  }

  function showFailure(error: string): void {
    const messagesError = error || 'Could not load task messages';
    set({ messages: [], messagesLoading: false, messagesError, toolHistoryLoading: false });
  }

  function showing(messages: Message[]) {
    return { messages, toolCalls: mergeToolHistory(hydrateToolHistory(messages, []), get().toolCalls) };
  }

  /** Puts all older messages in front of the newest page, unless that is reloaded or cleared meanwhile. */
  async function loadOlder(id: string, newest: Message[]): Promise<void> {
    const generation = selectionGeneration;
    let older: Message[] = [];
    for (let page = newest; page.length === PAGE_SIZE; older = [...page, ...older]) {
      const answer = await request(window.api.conversation.getMessages(id, { limit: PAGE_SIZE, before: page[0]?.id }));
      if (generation !== selectionGeneration || get().messages[0] !== newest[0]) return;
      if (!answer.success) return showFailure(answer.error);
      page = answer.data;
    }
    if (older.length > 0) set(showing([...older, ...get().messages]));
  }

  return {
    async selectConversation(id) {
      if (id === get().activeConversationId && get().messagesError === null) return;
      useNavHistoryStore.getState().push(id);
      showLoading(id);
      const generation = ++selectionGeneration;
      const { activeModel: modelAtStart } = get();

      const turnState = get().hydrateTurnControl(id);
      const [stored, task] = await Promise.all([
        request(window.api.conversation.getMessages(id, { limit: PAGE_SIZE })),
        request(window.api.conversation.get(id)),
        waitForPaint(),
      ]);
      if (generation !== selectionGeneration) return;
      if (!task.success) return showFailure(task.error || 'Task no longer exists');
      if (!stored.success) return showFailure(stored.error);

      set({
        ...showing(withUnstored(id, stored.data, get().messages)),
        messagesLoading: false,
        // The list may lack the task or be behind. A model that the user has picked meanwhile stays.
        ...(get().activeModel === modelAtStart && { activeModel: task.data.model }),
      });
      void usePlanStore.getState().loadForConversation(id);
      await loadOlder(id, stored.data);
      if (generation !== selectionGeneration || get().messagesError !== null) return;
      await Promise.all([get().refreshToolHistory(), turnState]);
    },

    async reloadMessages(id) {
      if (get().activeConversationId !== id) return;
      if (get().messagesError !== null) return get().selectConversation(id);
      const generation = selectionGeneration;
      const known = new Set(get().messages);
      const stored = await request(window.api.conversation.getMessages(id));
      if (!stored.success || generation !== selectionGeneration) return;
      const arrived = get().messages.filter((message) => !known.has(message));
      set({ messages: withUnstored(id, stored.data, arrived) });
    },

    getRecentUserPrompts: (limit) => getRecentUserPromptsFrom(get().messages, limit),
  };
};

/** The stored messages, then those that `arrived` while they were read, and a prompt that waits for its turn. */
function withUnstored(taskId: string, stored: Message[], arrived: Message[]): Message[] {
  const ids = new Set(arrived.length > 0 ? stored.map(({ id }) => id) : []);
  const late = arrived.filter((message) => !ids.has(message.id) && !stored.some((copy) => isCopyOf(message, copy)));
  const waiting = waitingSend(taskId)?.message;
  return waiting ? withMessage([...stored, ...late], waiting) : [...stored, ...late];
}

/** A prompt is shown under an id of its own before the back end stores it. */
function isCopyOf(prompt: Message, { role, timestamp, content }: Message): boolean {
  return role === 'user' && prompt.role === 'user' && timestamp >= prompt.timestamp && content === prompt.content;
}

/** Lets the emptied task be painted before its messages come. */
function waitForPaint(): Promise<unknown> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => requestAnimationFrame(resolve));
    setTimeout(resolve, PAINT_LIMIT_MS);
  });
}
