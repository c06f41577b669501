// The centre column. It is mounted once for the life of the window, and its parts read the open task from the stores.

import { memo } from 'react';
import { classes, ErrorBoundary, StateLine } from '#ui/kit';
import { useChatStore, useSkillsStore } from '#ui/state';
import { CHAT_COLUMN_CLASS, MessageList } from '#ui/transcript';
import { FollowUpQueue } from '../follow-ups/follow-up-queue';
import { ChatInput, type FooterProps } from '../input/chat-input';
import { AttachmentPreview } from './attachment-preview';
import { ChapterQuickJumper } from './chapter-jumper';
import { ChapterSidebar } from './chapter-sidebar';
import styles from './chat-view.module.css';
import { FileDropZone } from './file-drop-zone';
import { PlanModeBanner } from './plan-mode-banner';
import { SpawnTaskTray } from './spawn-task-tray';
import { AgentRunBanner } from './status/agent-run-banner';
import { LineageChip, TaskHeader } from './task-header';
import { WelcomeScreen } from './welcome-screen';

/**
 * Remounting is controlled by keys. The header group, the chapter list and the run banner are
 * keyed by the task id, so local state in them, such as an open details panel, ends with a switch
 * of task. The queue and the attachments get the id as resetKey instead, and the composer gets
 * neither, so it stays mounted. The jumper's key has a prefix because the chapter list beside it
 * uses the bare id, and siblings must not share a key.
 */
export function ChatView({ TaskContext }: FooterProps) {
  const taskId = useChatStore((state) => state.activeConversationId);
  return (
    <main className={styles.chat}>
      <FileDropZone />
      {taskId && (
        <ErrorBoundary key={taskId} what="The task's header">
          <TaskHeader taskId={taskId} />
          <PlanModeBanner taskId={taskId} />
          <LineageChip taskId={taskId} />
        </ErrorBoundary>
      )}
      <div className={styles.transcript}>
        <LoadState />
        {taskId ? <MessageList /> : <WelcomeScreen />}
        {taskId && (
          <ErrorBoundary key={taskId} what="The chapter list">
            <ChapterSidebar taskId={taskId} />
          </ErrorBoundary>
        )}
        <ErrorBoundary key={`jumper:${taskId}`} what="The chapter search">
          <ChapterQuickJumper taskId={taskId} />
        </ErrorBoundary>
        <ErrorBoundary what="The spawned tasks">
          <SpawnTaskTray />
        </ErrorBoundary>
      </div>
      <div className={styles.foot}>
        <div className={classes(CHAT_COLUMN_CLASS, styles.column)}>
          <AgentRunBanner key={taskId} owner={taskId} />
          <ErrorBoundary what="The follow-up queue" resetKey={taskId}>
            <FollowUpQueue />
          </ErrorBoundary>
          <ErrorBoundary what="The attachments" resetKey={taskId}>
            <AttachmentPreview />
          </ErrorBoundary>
          <Composer TaskContext={TaskContext} />
        </div>
      </div>
    </main>
  );
}

/**
 * Sits above the message list and does not replace it, so messages that are already there stay
 * readable during a load or after an error.
 */
function LoadState() {
  const isLoading = useChatStore((state) => state.messagesLoading);
  const error = useChatStore((state) => state.messagesError);

  // Reads the store at the click, so it reloads the task that is open then. With none open it does
  // nothing.
  function retry(): void {
    const { activeConversationId, selectConversation } = useChatStore.getState();
    if (activeConversationId) void selectConversation(activeConversationId);
  }

  return (
    <div className={CHAT_COLUMN_CLASS}>
      {isLoading && <StateLine state="loading">Loading task…</StateLine>}
      {error && (
        <StateLine state="error" onRetry={retry} retryLabel="Retry task">
          {error}
        </StateLine>
      )}
    </div>
  );
}

/**
 * The memo keeps a re-render of ChatView on a task switch from reaching the input, as long as
 * TaskContext stays the same reference.
 */
const Composer = memo(({ TaskContext }: FooterProps) => {
  // Folding both conditions into one boolean means a re-render when the answer flips, not on each
  // streamed chunk. Without an open task the input does not count as streaming.
  const isStreaming = useChatStore((state) => state.activeConversationId !== null && state.isStreaming);
  const { sendMessage, cancelStream } = useChatStore.getState();
  // The active skills are looked up at the moment of sending, so the composer needs no
  // subscription to them and a late change still counts.
  const send = (text: string) =>
    void sendMessage(text, useSkillsStore.getState().activeSkillIds, { fromComposer: true });
  return <ChatInput onSend={send} onCancel={cancelStream} isStreaming={isStreaming} TaskContext={TaskContext} />;
});
