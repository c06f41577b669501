/*
 * Gathers the tasks announced by the bridge in local state and lists them in a floating card that
 * disappears when the list is empty. Each row can open its task, open the session it came from, or
 * be dismissed; dismissing drops the row from this list and does nothing to the task. All opening
 * goes through openTasks, which works on the chat store.
 */
import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { SpawnedTask } from '#bridge';
import { Badge, Button, Card, IconButton, ListRow, SectionHeader } from '#ui/kit';
import { useChatStore } from '#ui/state';
import styles from './spawn-task-tray.module.css';

/**
 * When a thirteenth task arrives, the oldest row falls off the end.
 */
const MAX_LISTED = 12;

/** The tasks that models have started since the window opened, newest first. */
export function SpawnTaskTray() {
  const [tasks, setTasks] = useState<SpawnedTask[]>([]);
  // The updater works on the current list, since this listener is registered once and would
  // otherwise see the first, empty one. A task that is already listed returns the same array, so
  // nothing is redrawn. A dismissed task is no longer in the list, so a second announcement would
  // show it again.
  useEffect(
    () =>
      window.api.tasks.onSpawned((spawned) =>
        setTasks((tasks) =>
          tasks.some(({ taskId }) => taskId === spawned.taskId) ? tasks : [spawned, ...tasks].slice(0, MAX_LISTED),
        ),
      ),
    [],
  );
  if (tasks.length === 0) return null;

  // The list is newest first, so the ids are reversed for opening: rows C, B, A are opened as A,
  // B, C, and C ends up on screen.
  const actions = (
    <>
      <Badge variant="count">{tasks.length}</Badge>
      <Button size="sm" tight onClick={() => openTasks(tasks.map((task) => task.conversationId).reverse())}>
        Open all
      </Button>
      <Button size="sm" tight onClick={() => setTasks([])}>
        Dismiss all
      </Button>
    </>
  );
  return (
    <Card as="aside" aria-label="Spawned tasks" density="flush" className={styles.tray}>
      <SectionHeader label="Spawn tasks" trailing={actions} />
      <ul className={styles.list}>
        {tasks.map((task) => (
          <SpawnTaskChip
            key={task.taskId}
            task={task}
            onDismiss={() => setTasks(tasks.filter((other) => other !== task))}
          />
        ))}
      </ul>
    </Card>
  );
}

function SpawnTaskChip({ task, onDismiss }: { task: SpawnedTask; onDismiss(): void }) {
  const isSourceOpen = useChatStore((state) => state.activeConversationId === task.sourceConversationId);
  const actions = (
    <>
      <Button
        size="sm"
        tight
        tone={isSourceOpen ? 'accent' : undefined}
        aria-label="Open source session"
        title="Open source session"
        onClick={() => openTasks([task.sourceConversationId])}
      >
        source
      </Button>
      <IconButton icon={X} size="sm" label="Dismiss spawned task" title="Dismiss" onClick={onDismiss} />
    </>
  );
  // Without a tldr the detail falls back to the task id, but the tooltip falls back to the title.
  return (
    <li>
      <ListRow
        label={task.title}
        detail={task.tldr ?? task.taskId}
        title={task.tldr ?? task.title}
        fixedActions={actions}
        onClick={() => openTasks([task.conversationId])}
      />
      <div className={styles.badges}>
        {task.worktreePath && <Badge>worktree</Badge>}
        {task.branch && (
          <Badge className={styles.branch} title={task.branch}>
            <span className="truncate">{task.branch}</span>
          </Badge>
        )}
      </div>
    </li>
  );
}

/** One after the other, so that each enters the navigation history. The last one stays open. */
async function openTasks(ids: string[]): Promise<void> {
  const { loadConversations, selectConversation } = useChatStore.getState();
  // A task that was just spawned may not be in the loaded conversations yet, so they are refreshed
  // before anything is selected.
  await loadConversations();
  for (const id of ids) await selectConversation(id);
}
