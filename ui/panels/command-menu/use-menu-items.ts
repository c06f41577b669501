/*
 * Turns the query and the filter into the rows of the command menu. App commands and workflows
 * come from the stores, tasks from the loaded conversations and a delayed history search, and
 * files from the index of the active task. The sources load and fail separately, so the rows of
 * one stay usable while another is loading or has failed.
 */
import { useCallback, useEffect, useMemo } from 'react';
import type { Conversation, IpcResult } from '#bridge';
import {
  APP_COMMANDS,
  reconcileTaskRows,
  request,
  useChatStore,
  useProjectsStore,
  useWorkflowsStore,
  workflowCommands,
} from '#ui/state';
import { rankWorkspaceFiles } from '../palette/rank-files';
import { useFileIndex } from '../palette/use-file-index';
import { useSource } from '../palette/use-source';
import { type Filter, fileItem, MOST_ITEMS, menuItems, taskItem } from './items';

const SEARCH_DELAY_MS = 180;
/**
 * With three tabs asked, a search brings up to 90 rows.
 */
const TASKS_PER_TAB = 30;
const OWN_COMMAND = 'app.commands';

/** A project, the tasks without one (null), or all tasks (undefined). */
type Scope = string | null | undefined;

/** Gathers the menu's items from the registry, the workflow library, the task history and the task's folder. */
export function useMenuItems(query: string, filter: Filter) {
  const owner = useChatStore((chat) => chat.activeConversationId);
  const loaded = useChatStore((chat) => chat.conversations);
  // Without an active task the search covers everything. A task that has no project, or is not
  // among the loaded ones, gives null.
  const scope: Scope = owner === null ? undefined : (loaded.find(({ id }) => id === owner)?.projectId ?? null);
  const projectName = useProjectsStore(({ projects }) => projects.find(({ id }) => id === scope)?.name);

  const history = useSource(
    useCallback(() => searchHistory(query, scope), [query, scope]),
    SEARCH_DELAY_MS,
  );
  const index = useFileIndex(owner);
  const library = useWorkflowsStore((store) => store.library);
  const libraryLoading = useWorkflowsStore((store) => store.libraryLoading);
  const libraryError = useWorkflowsStore((store) => store.libraryError);
  const { refreshLibrary } = useWorkflowsStore.getState();
  useEffect(() => void refreshLibrary(), [refreshLibrary]);

  const tasks = useMemo(() => {
    // Loaded titles match at once, which gives the list tasks before the history has answered.
    const rows = reconcileTaskRows([...(history.data ?? []), ...matchTitles(loaded, query, scope)], loaded);
    return rows.map(taskItem);
  }, [history.data, loaded, query, scope]);

  const files = useMemo(() => {
    const { root = '', files = [] } = index.data ?? {};
    return rankWorkspaceFiles(query, files).map((path) => fileItem(root, path, owner));
  }, [index.data, query, owner]);

  const items = useMemo(() => {
    const commands = [...APP_COMMANDS.filter(({ id }) => id !== OWN_COMMAND), ...workflowCommands(library)];
    // Tasks and files go in as already found. A task found by its messages may lack the words in
    // its title, and a second match would drop it.
    return menuItems(commands, [...tasks, ...files], query, filter);
  }, [library, tasks, files, query, filter]);

  return {
    items,
    owner,
    scopeLabel:
      scope === undefined ? 'All projects' : scope === null ? 'Unassigned tasks' : (projectName ?? 'Current project'),
    truncated: index.data?.truncated,
    loading: [history.loading && 'task history', index.loading && 'files', libraryLoading && 'workflows'].filter(
      Boolean,
    ),
    failures: [
      index.error && `Files: ${index.error}`,
      history.error && `Task history: ${history.error}`,
      libraryError && `Workflows: ${libraryError}`,
    ].filter(Boolean),
    retry(): void {
      history.retry();
      index.retry();
      void refreshLibrary();
    },
  };
}

async function searchHistory(query: string, projectId: Scope): Promise<IpcResult<Conversation[]>> {
  // A blank query is sent as undefined, which asks for a plain listing.
  const options = { projectId, query: query.trim() || undefined, limit: TASKS_PER_TAB };
  const tabs = ['recent', 'pinned', 'archived'] as const;
  // The answers keep the order of the tabs, whichever comes first. A single failure fails the
  // whole search.
  const answers = await Promise.all(tabs.map((tab) => request(window.api.sessions.list({ tab, ...options }))));
  const rows: Conversation[] = [];
  for (const answer of answers) {
    if (!answer.success) return { success: false, error: answer.error || 'Task history search unavailable' };
    rows.push(...answer.data);
  }
  return { success: true, data: rows };
}

function matchTitles(tasks: Conversation[], query: string, scope: Scope): Conversation[] {
  // The query is matched as one piece here, not word by word. When it is empty, every task in
  // scope that has a title matches.
  const wanted = query.trim().toLowerCase();
  return tasks
    .filter(
      ({ title, projectId }) => (scope === undefined || projectId === scope) && title?.toLowerCase().includes(wanted),
    )
    .slice(0, MOST_ITEMS);
}
