// The interface's one record of the chat. Each slice brings the actions of one topic.

import { create } from 'zustand';
import { draftOf, EMPTY_COMPOSER_DRAFT, useComposerStore } from '../drafts';
import { useUiStore } from '../layout/store';
import { useModelStore } from '../models';
import { type AttachmentActions, attachmentSlice } from './attachments';
import { type FollowUpActions, followUpSlice } from './follow-ups';
import { type ChatRecord, NO_TASK } from './record';
import { type SelectionActions, selectionSlice } from './selection';
import { type SendActions, sendSlice } from './send';
import { type StreamActions, streamSlice } from './stream';
import { type TaskActions, taskSlice } from './tasks';
import { type ToolCallActions, toolCallSlice } from './tool-calls';
import { type TurnActions, turnSlice } from './turns';

/**
 * The slices share this one type, so an action in one can call those of another through `get()`,
 * as a send does with `reloadMessages`. Names must be unique across them, since a later spread
 * replaces an earlier one.
 */
export interface ChatStore
  extends ChatRecord,
    TaskActions,
    SelectionActions,
    SendActions,
    StreamActions,
    TurnActions,
    FollowUpActions,
    ToolCallActions,
    AttachmentActions {}

export const useChatStore = create<ChatStore>((...store) => ({
  ...NO_TASK,
  conversations: [],
  turnControlByConversation: {},
  activeModel: useModelStore.getState().activeModel,
  pendingAttachments: EMPTY_COMPOSER_DRAFT.attachments,
  attachmentsProcessing: false,
  ...taskSlice(...store),
  ...selectionSlice(...store),
  ...sendSlice(...store),
  ...streamSlice(...store),
  ...turnSlice(...store),
  ...followUpSlice(...store),
  ...toolCallSlice(...store),
  ...attachmentSlice(...store),
}));

/**
 * Copies the attachments of the selected owner's draft into this store. The list is compared by
 * reference, so a change that leaves it alone, such as typing, notifies nobody here. `processing`
 * is a count, of which only "above zero" is kept.
 */
function projectComposerAttachments(): void {
  const { activeConversationId, pendingAttachments, attachmentsProcessing } = useChatStore.getState();
  const { attachments, processing } = draftOf(activeConversationId);
  if (attachments === pendingAttachments && processing > 0 === attachmentsProcessing) return;
  useChatStore.setState({ pendingAttachments: attachments, attachmentsProcessing: processing > 0 });
}

// What follows from other stores, for as long as the window lives.

useComposerStore.subscribe(projectComposerAttachments);

// Another selection means another draft although the composer store has not changed, so its own
// subscription would miss this.
useChatStore.subscribe(({ activeConversationId }, before) => {
  if (activeConversationId === before.activeConversationId) return;
  projectComposerAttachments();
  // A task has a plan mode of its own; the composer's flag is only for the new-task screen.
  if (activeConversationId && useUiStore.getState().planMode) useUiStore.getState().setPlanMode(false);
});

// Passes a newly chosen model on only while no task is selected. An open task keeps its own, and
// other changes in the model store are ignored.
useModelStore.subscribe(({ activeModel }, before) => {
  const isNewTaskScreen = useChatStore.getState().activeConversationId === null;
  if (isNewTaskScreen && activeModel !== before.activeModel) useChatStore.setState({ activeModel });
});
