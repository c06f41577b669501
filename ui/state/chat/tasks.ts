// The list of tasks, and what creates, changes and removes one.

import { errorMessage, type ForkRequest } from '#bridge';
import { type DraftOwner, draftOf, useComposerStore } from '../drafts';
import { useUiStore } from '../layout/store';
import { useModelStore } from '../models';
import { useNavHistoryStore } from '../nav-history';
import { usePlanStore } from '../plan';
import { request } from '../request';
import { toast } from '../toasts';
import { pendingSends } from './pending-sends';
import { NO_TASK, type Slice, withMessage } from './record';
import { rounds } from './rounds';
import { fetchTaskList } from './task-list';
import { EMPTY_CONVERSATION_FOLLOW_UP_STATE } from './turn-state';
import { turnHydrations } from './turns';

type ForkOptions = Pick<
  ForkRequest,
  'seedKind' | 'seedContent' | 'includeRagAttachments' | 'workspaceMode' | 'titleOverride'
>;

export interface TaskActions {
  /** A failure leaves the old list, and is not reported. */
  loadConversations(): Promise<void>;
  /**
   * Answers the new task's id, or "" after a failure. It is selected unless the user has moved on meanwhile. What was
   * typed on the new-task screen would be out of reach from then on, and goes over to it.
   */
  createConversation(): Promise<string>;
  /** The same for the new-task screen, whose choice of plan mode goes over to the task too. */
  createConversationFromDraft(onCreated?: (id: string) => void): Promise<string>;
  deleteConversation(id: string): Promise<void>;
  /** Drops all that the interface holds of a task that the back end has deleted. */
  forgetConversation(id: string): void;
  /** Answers the id of the fork, which is then selected. */
  forkFromMessage(messageId: string, options?: ForkOptions): Promise<string | null>;
  /** Switches the composer's model, and that of the selected task. */
  setModel(modelId: string): Promise<void>;
}

export const taskSlice: Slice<TaskActions> = (set, get) => {
  /** A send and a large file may both need the new-task screen's task, and must get the same one. */
  let draftTask: Promise<string> | undefined;

  async function create(startedFrom: DraftOwner): Promise<string> {
    const model = useModelStore.getState().activeModel;
    const answer = await request(window.api.conversation.create(model));
    if (!answer.success) {
      console.error('[chat-store] conversation:create failed:', answer.error);
      toast.error(answer.error || 'Could not create conversation');
      return '';
    }
    const { id } = answer.data;
    const conversations = [answer.data, ...get().conversations.filter((task) => task.id !== id)];
    if (get().activeConversationId !== startedFrom) {
      set({ conversations });
      return id;
    }
    useNavHistoryStore.getState().push(id);
    // No turn has run in it, so there is no state to wait for.
    const idle = { ...EMPTY_CONVERSATION_FOLLOW_UP_STATE, observedAt: Date.now() };
    const turnControlByConversation = { [id]: idle, ...get().turnControlByConversation };
    set({ ...NO_TASK, conversations, turnControlByConversation, activeConversationId: id, activeModel: model });
    void usePlanStore.getState().loadForConversation(id);
    return id;
  }

  async function takeDraft(id: string): Promise<void> {
    const { load, move } = useComposerStore.getState();
    await load(null);
    const { text, attachments } = draftOf(null);
    if (text || attachments.length > 0) await move(null, id);
  }

  async function createFromDraft(onCreated?: (id: string) => void): Promise<string> {
    const { planMode } = useUiStore.getState();
    const id = await create(null);
    if (!id) return '';
    onCreated?.(id);
    await takeDraft(id);
    if (!planMode || (await usePlanStore.getState().enterPlanMode(id))) return id;
    // Nothing would hold back the edits that the user wants planned first.
    toast.error('Could not change plan mode.');
    return '';
  }

  function retainTasks(ids: string[]): void {
    useNavHistoryStore.getState().retain(ids);
    useUiStore.getState().retainTasks(ids);
  }

  /** Answers what went wrong, if anything. */
  async function storeModel(taskId: string, modelId: string, withMarker: boolean): Promise<string | undefined> {
    const saved = await request(window.api.conversation.setModel(taskId, modelId));
    if (!saved.success) return saved.error || 'Could not save the conversation model.';
    // The next selection takes the model from the list, which must not wait for its reload.
    set({
      conversations: get().conversations.map((task) => (task.id === taskId ? { ...task, model: modelId } : task)),
    });
    if (withMarker) {
      const name = useModelStore.getState().models.find(({ id }) => id === modelId)?.name ?? modelId;
      const marker = await request(window.api.conversation.appendSystem(taskId, `— Switched to ${name} —`));
      if (!marker.success) return marker.error || 'Could not save the model-switch marker.';
      if (get().activeConversationId === taskId) set({ messages: withMessage(get().messages, marker.data) });
    }
    await get().loadConversations();
  }

  return {
    async loadConversations() {
      const conversations = await fetchTaskList(() => get().conversations);
      if (!conversations) return;
      set({ conversations });
      retainTasks(conversations.map(({ id }) => id));
    },

    async createConversation() {
      const startedFrom = get().activeConversationId;
      if (startedFrom === null) return get().createConversationFromDraft();
      const id = await create(startedFrom);
      if (id) await takeDraft(id);
      return id;
    },

    createConversationFromDraft(onCreated) {
      draftTask ??= createFromDraft(onCreated).finally(() => {
        draftTask = undefined;
      });
      return draftTask;
    },

    async deleteConversation(id) {
      const answer = await request(window.api.conversation.delete(id));
      if (answer.success) get().forgetConversation(id);
      else toast.error(answer.error || 'Could not delete conversation');
    },

    forgetConversation(id) {
      const wasSelected = get().activeConversationId === id;
      const conversations = get().conversations.filter((task) => task.id !== id);
      const { [id]: _forgotten, ...turnControlByConversation } = get().turnControlByConversation;
      for (const register of [turnHydrations, pendingSends, rounds]) register.delete(id);
      const newTaskScreen = { ...NO_TASK, activeModel: useModelStore.getState().activeModel };
      set({ conversations, turnControlByConversation, ...(wasSelected && newTaskScreen) });
      retainTasks(conversations.map((task) => task.id));
      useComposerStore.getState().forget(id);
      if (wasSelected) usePlanStore.getState().clear();
    },

    async forkFromMessage(messageId, options = {}) {
      const { activeConversationId, messages } = get();
      if (!activeConversationId) return null;
      const message = messages.find(({ id }) => id === messageId);
      if (!message) {
        toast.error('Could not find the message to fork from');
        return null;
      }
      const answer = await request(
        window.api.conversation.fork({
          sourceConversationId: activeConversationId,
          sourceMessageId: messageId,
          seedKind: options.seedKind ?? 'message',
          seedContent: options.seedContent ?? message.content,
          includeRagAttachments: options.includeRagAttachments ?? true,
          workspaceMode: options.workspaceMode ?? 'current',
          titleOverride: options.titleOverride,
        }),
      );
      if (!answer.success) {
        toast.error(answer.error || 'Could not create fork');
        return null;
      }
      await get().loadConversations();
      await get().selectConversation(answer.data.conversationId);
      toast.success('Fork created');
      return answer.data.conversationId;
    },

    async setModel(modelId) {
      const { activeConversationId: taskId, messages } = get();
      try {
        await useModelStore.getState().setActiveModel(modelId);
      } catch (error) {
        return toast.error(errorMessage(error) || 'Could not switch model.');
      }
      if (get().activeConversationId !== taskId) return;
      set({ activeModel: modelId });
      const hasExchange = messages.some(({ role }) => role === 'user' || role === 'assistant');
      const failure = taskId && (await storeModel(taskId, modelId, hasExchange));
      if (failure) toast.error(failure);
    },
  };
};
