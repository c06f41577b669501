/*
 * Joins the search, the filters, the task list and the details pane, and keeps them current while
 * mounted. The rows are the session store's entries reconciled with the chat store's
 * conversations. Mounting loads the first page and subscribes to two sources: changes of the
 * conversation list, which refresh the entries, and notices of ended agent runs, which raise
 * unread counts. Picking or forking a task ends in the same select step.
 */
import { type Ref, useCallback, useEffect, useMemo, useState } from 'react';
import { classes, Disclosure, SectionHeader } from '#ui/kit';
import { reconcileTaskRows, useChatStore, useSessionsStore } from '#ui/state';
import { SessionDetailPane } from './detail-pane';
import { SessionFilters } from './filters';
import { SessionList } from './session-list';
import styles from './sessions.module.css';

/**
 * Typed as unknown so that includes accepts a status of any type.
 */
const ENDED_RUN_STATUSES: unknown[] = ['done', 'error', 'aborted'];

interface SessionsSidebarProps {
  searchRef: Ref<HTMLInputElement>;
  /** Called once a task that was picked here is open. A new function draws every row again. */
  onSelected?(): void;
  className?: string;
}

/** The task list of the sidebar, with its search, its filters and the details of the selected task. */
export function SessionsSidebar({ searchRef, onSelected, className }: SessionsSidebarProps) {
  const entries = useSessionsStore((sessions) => sessions.entries);
  const conversations = useChatStore((chat) => chat.conversations);
  const activeId = useChatStore((chat) => chat.activeConversationId);
  const rows = useMemo(() => reconcileTaskRows(entries, conversations), [entries, conversations]);
  const [chosenId, setChosenId] = useState<string>();
  // Both functions return their unsubscribe function, which React calls on unmounting.
  useEffect(followTasks, []);
  useEffect(countUnreadResults, []);

  // The choice is set before the wait, so the details change at once. If opening the task fails,
  // onSelected is not called.
  const select = useCallback(
    async (id: string) => {
      setChosenId(id);
      useSessionsStore.getState().clearUnread(id);
      await useChatStore.getState().selectConversation(id);
      onSelected?.();
    },
    [onSelected],
  );

  // Without an id from duplicate, the selection stays as it was.
  const fork = useCallback(
    async (id: string) => {
      const forkId = await useSessionsStore.getState().duplicate(id);
      if (forkId) await select(forkId);
    },
    [select],
  );

  // The task picked here goes before the open one. If a filter hides it, the details fall back to
  // the open task, or to none if that is not listed either.
  const selected = rows.find((row) => row.id === chosenId) ?? rows.find((row) => row.id === activeId);
  return (
    <section aria-label="Tasks" className={classes(styles.sessions, className)}>
      <SectionHeader label="Tasks" trailing={<span className="caption">{rows.length}</span>} />
      <SessionFilters searchRef={searchRef} />
      <SessionList rows={rows} onSelect={select} onFork={fork} />
      <Disclosure label="Task details">
        <SessionDetailPane session={selected} onResume={select} onDuplicate={fork} />
      </Disclosure>
    </section>
  );
}

/** Whoever changes tasks loads the chat store's list again, and this list follows that one. */
function followTasks(): () => void {
  const { loadFirstPage, refresh } = useSessionsStore.getState();
  loadFirstPage();
  // Compares the lists by reference, so other changes in the chat store, such as streamed text,
  // ask for no refresh.
  return useChatStore.subscribe((chat, before) => {
    if (chat.conversations !== before.conversations) refresh();
  });
}

function countUnreadResults(): () => void {
  return window.api.tasks.onNotify(({ parentConvId, status }) => {
    if (typeof parentConvId !== 'string' || !ENDED_RUN_STATUSES.includes(status)) return;
    // The results of the open task are already in front of the user.
    if (parentConvId === useChatStore.getState().activeConversationId) return;
    useSessionsStore.getState().markUnreadAgentResult(parentConvId);
  });
}
