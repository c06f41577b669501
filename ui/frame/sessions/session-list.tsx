import { useEffect, useRef } from 'react';
import type { Conversation, SessionTab } from '#bridge';
import { classes, StateLine, useNow } from '#ui/kit';
import { partitionTaskRows, useChatStore, useProjectsStore, useSessionsStore } from '#ui/state';
import { projectName } from '../projects/names';
import { KeepRowsInPlace } from './keep-rows-in-place';
import { usePinSorting } from './pin-sorting';
import { SearchHits } from './search-hits';
import { SessionRow } from './session-row';
import styles from './sessions.module.css';
import { formatSessionWhen } from './when';

/** The next page is asked for while this much of the list is still to come. */
const LOAD_AHEAD_PX = 240;
const CLOCK_MS = 30_000;

const EMPTY_TEXTS: Record<SessionTab, string> = {
  recent: 'No conversations yet.',
  pinned: 'No pinned conversations.',
  archived: 'No archived conversations.',
};

interface SessionListProps {
  rows: Conversation[];
  onSelect(id: string): void;
  onFork(id: string): void;
}

/** What scrolls: the search hits, and the rows by project. */
export function SessionList({ rows, onSelect, onFork }: SessionListProps) {
  const tab = useSessionsStore((sessions) => sessions.tab);
  const unread = useSessionsStore((sessions) => sessions.unreadAgentResults);
  const activeId = useChatStore((chat) => chat.activeConversationId);
  const turns = useChatStore((chat) => chat.turnControlByConversation);
  const projects = useProjectsStore((store) => store.projects);
  const now = useNow(CLOCK_MS);
  const { draggedId, sorting } = usePinSorting();
  const { scroller, onScroll } = useListScrolling(activeId);

  function groupLabel(projectId: string | null): string {
    if (projectId === null) return 'Unassigned';
    const project = projects.find(({ id }) => id === projectId);
    return project ? projectName(project) : 'Missing project';
  }

  return (
    <div ref={scroller} className={styles.scroller} onScroll={onScroll}>
      <SearchHits onSelect={onSelect} />
      <KeepRowsInPlace scroller={scroller} rows={rows}>
        <ul aria-label={`${tab} tasks`} className={styles.rows}>
          {[...partitionTaskRows(rows)].flatMap(([projectId, group]) => [
            <li key={`project ${projectId}`}>
              <h3 className={classes('caption', styles.groupLabel)}>
                <span className="truncate" title={groupLabel(projectId)}>
                  {groupLabel(projectId)}
                </span>
              </h3>
            </li>,
            ...group.map((entry) => (
              <SessionRow
                key={entry.id}
                entry={entry}
                when={formatSessionWhen(entry.updatedAt, now)}
                active={entry.id === activeId}
                running={Boolean(turns[entry.id]?.activeTurn)}
                unread={unread[entry.id] ?? 0}
                dragging={entry.id === draggedId}
                sorting={tab === 'pinned' ? sorting : undefined}
                onSelect={onSelect}
                onFork={onFork}
              />
            )),
          ])}
        </ul>
      </KeepRowsInPlace>
      <ListEnd />
    </div>
  );
}

/** A list that is complete shows no "Loading..." while it is refreshed, or it would flicker after every answer. */
function ListEnd() {
  const { tab, query, entries, hasMore, error } = useSessionsStore();
  if (hasMore) return error ? null : <StateLine state="loading">Loading...</StateLine>;
  if (entries.length > 0) return <p className={classes('caption', styles.end)}>End</p>;
  return <StateLine>{tab === 'recent' && query ? 'No matches.' : EMPTY_TEXTS[tab]}</StateLine>;
}

/** Loads the next page in time, and brings a task into view when it is opened. */
function useListScrolling(activeId: string | null) {
  const scroller = useRef<HTMLDivElement>(null);
  const idle = useSessionsStore(({ loading, error, page }) => !loading && !error && page);
  const revealedId = useRef<string>(null);

  // Rows that do not fill the list give no scroll event. An observer also reports once when it begins.
  useEffect(() => {
    const list = scroller.current;
    if (!idle || !list) return;
    const room = new ResizeObserver(() => loadAhead(list));
    room.observe(list);
    return () => room.disconnect();
  }, [idle]);

  // The row of a new task comes a moment after the task was opened.
  useEffect(() => {
    const row = revealedId.current !== activeId && scroller.current?.querySelector('[aria-current]');
    if (!row) return;
    row.scrollIntoView({ block: 'nearest' });
    revealedId.current = activeId;
  });

  function onScroll({ currentTarget }: { currentTarget: HTMLElement }) {
    // Whoever scrolls does not want to be taken elsewhere when a later page brings the open task.
    revealedId.current = activeId;
    loadAhead(currentTarget);
  }

  return { scroller, onScroll };
}

function loadAhead({ scrollHeight, scrollTop, clientHeight }: HTMLElement): void {
  if (scrollHeight - scrollTop - clientHeight < LOAD_AHEAD_PX) useSessionsStore.getState().loadMore();
}
