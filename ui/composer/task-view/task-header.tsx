/*
 * Draws the top of the task view: the title, a button that opens the review tool and, for a forked
 * task, a row about its origin. Titles and fork links are looked up by id in the chat store's
 * conversation list through useTask, while the change count comes from the environment. Only the
 * full ancestry is fetched, on request.
 */
import { FileDiff, GitFork } from 'lucide-react';
import { useState } from 'react';
import { type Conversation, UNTITLED_CONVERSATION } from '#bridge';
import { Button, Toolbar } from '#ui/kit';
import { request, useChatStore, useEnvironment, useUiStore } from '#ui/state';
import styles from './task-header.module.css';

export function TaskHeader({ taskId }: { taskId: string }) {
  // There are two fallbacks: a listed task without a title gets the untitled name, and a task that
  // is not in the list reads Task.
  const title = useTask(taskId, (task) => task.title ?? UNTITLED_CONVERSATION) ?? 'Task';
  const { changedFileCount: count, loading, error, snapshot, statusReady } = useEnvironment();
  let changes = `${count} changed ${count === 1 ? 'file' : 'files'}`;
  // An error outranks loading. Loading hides the count just until the first status is ready, so a
  // later refresh leaves the old number in place.
  if (error) changes = 'Review unavailable';
  else if (loading && !statusReady) changes = 'Changes…';

  return (
    <Toolbar as="header" ruled className={styles.header}>
      <h1 className="truncate" title={title}>
        {title}
      </h1>
      <Button
        className="push"
        icon={FileDiff}
        aria-label={`Review task changes: ${changes}`}
        title={error ?? snapshot.cwd}
        onClick={() => useUiStore.getState().setActiveTool('review')}
      >
        {changes}
      </Button>
    </Toolbar>
  );
}

/** For a fork: the task that it came from and, on request, all its ancestors. */
export function LineageChip({ taskId }: { taskId: string }) {
  const sourceId = useTask(taskId, (task) => task.forkedFromId);
  const sourceTitle = useTask(sourceId, (task) => task.title);
  // Null means collapsed. An empty array still counts as open.
  const [ancestors, setAncestors] = useState<Conversation[] | null>(null);
  if (!sourceId) return null;

  async function toggleLineage(): Promise<void> {
    // Collapsing discards the list, so each opening fetches it anew. If the request fails, the row
    // stays collapsed.
    if (ancestors) return setAncestors(null);
    const answer = await request(window.api.conversation.lineage(taskId));
    if (answer.success) setAncestors(answer.data);
  }

  // When the source is not in the list, or has no title, the first eight characters of its id
  // stand in.
  const source = sourceTitle ?? sourceId.slice(0, 8);
  const lineage = ancestors?.map(({ title }) => title).join(' / ');
  return (
    <div className={styles.lineage}>
      <Button
        size="sm"
        icon={GitFork}
        title={source}
        onClick={() => useChatStore.getState().selectConversation(sourceId)}
      >
        <span className="truncate">Forked from: {source}</span>
      </Button>
      <Button size="sm" aria-expanded={ancestors !== null} onClick={toggleLineage}>
        Lineage
      </Button>
      {lineage !== undefined && (
        <span className="hint truncate grow" title={lineage}>
          {lineage}
        </span>
      )}
    </div>
  );
}

/**
 * Accepts a missing id, so callers can run it unconditionally, as hooks require. The result of
 * read is the selector's value, so it should return an existing field: a newly built object would
 * look like a change every time.
 */
function useTask<Field>(id: string | null | undefined, read: (task: Conversation) => Field): Field | undefined {
  return useChatStore(({ conversations }) => {
    const task = id && conversations.find((task) => task.id === id);
    return task ? read(task) : undefined;
  });
}
