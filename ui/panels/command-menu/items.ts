// What the command menu lists, and in which order.

import type { Conversation } from '#bridge';
import { NARROW_VIEWPORT_QUERY } from '#ui/kit';
import { type AppCommand, joinWorkspacePath, useChatStore, useSessionsStore, useUiStore } from '#ui/state';

export const FILTERS = [
  { value: 'all', label: 'All' },
  { value: 'command', label: 'Commands' },
  { value: 'task', label: 'Tasks' },
  { value: 'file', label: 'Files' },
  { value: 'settings', label: 'Settings' },
  { value: 'workflow', label: 'Workflows' },
] as const;

export type Filter = (typeof FILTERS)[number]['value'];

/**
 * Caps the finished list, and in use-menu-items also the title matches before they are merged.
 */
export const MOST_ITEMS = 120;

/** The items of that kind that contain every word of the query. Those whose label begins with it come first. */
function searchCommands(items: readonly AppCommand[], query: string, filter: Filter): AppCommand[] {
  const wanted = query.trim().toLowerCase();
  // An empty query gives one empty term, which every text includes, so nothing is filtered out by
  // words.
  const terms = wanted.split(/\s+/);
  // True counts as 1 and false as 0. The sort is stable, so within both groups the given order
  // stays.
  const begins = ({ label }: AppCommand) => Number(label.toLowerCase().startsWith(wanted));
  return items
    .filter(({ kind }) => filter === 'all' || filter === (kind === 'tool' ? 'command' : kind))
    .filter(({ label, aliases = [] }) => {
      // The terms may match in any order: "mode switch" finds "Switch model", though without the
      // lead of a label that begins with the query.
      const text = [label, ...aliases].join(' ').toLowerCase();
      return terms.every((term) => text.includes(term));
    })
    .sort((a, b) => begins(b) - begins(a));
}

/** `found` has been matched against the query already. */
export function menuItems(commands: AppCommand[], found: AppCommand[], query: string, filter: Filter): AppCommand[] {
  // The first item with an id wins, and commands come before found items. Repeats go before the
  // cut, so they use up none of the places.
  const ids = new Set<string>();
  return [...searchCommands(commands, query, filter), ...searchCommands(found, '', filter)]
    .filter(({ id }) => !ids.has(id) && ids.add(id))
    .slice(0, MOST_ITEMS);
}

export function taskItem({ id, title, projectId, archived, pinnedAt }: Conversation): AppCommand {
  return {
    id: `task.${id}`,
    kind: 'task',
    label: title || 'Untitled task',
    aliases: [archived && 'Archived', pinnedAt && 'Pinned'].filter((word) => typeof word === 'string'),
    run() {
      // Archived goes before pinned, so a task that is both is shown in the archived tab.
      const tab = archived ? 'archived' : pinnedAt ? 'pinned' : 'recent';
      useSessionsStore.getState().setView({ query: '', projectId, tab });
      const ui = useUiStore.getState();
      ui.closeProjectView();
      ui.closeCustomize();
      // As a drawer the sidebar would cover the task.
      ui.setSidebarCollapsed(matchMedia(NARROW_VIEWPORT_QUERY).matches);
      return useChatStore.getState().selectConversation(id);
    },
  };
}

export function fileItem(root: string, path: string, owner: string | null): AppCommand {
  return {
    id: `file.${path}`,
    kind: 'file',
    label: path,
    // The path belongs to the folder of the task that was active during the search. After a switch
    // it could name a different file.
    unavailable: () => (useChatStore.getState().activeConversationId === owner ? null : 'Task changed; search again'),
    run: () => useUiStore.getState().requestOpenFile(joinWorkspacePath(root, path)),
  };
}
