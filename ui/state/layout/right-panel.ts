// The right panel and the terminal dock. Each task has its own tabs, and its own collapsed state.

import { applyUserToggle, getConvState, tryAutoOpen } from './panel-state';
import { comparablePath, fileNameOf } from './paths';
import type { GetLayout, LayoutState, SetLayout, SideChatSeed } from './state';
import { type RightPanelToolId, TOOL_LABELS } from './tools';
import {
  activeResource,
  closeResource,
  EMPTY_WORKSPACE,
  openResource,
  type ResourceKind,
  resourceDescriptor,
  resourceTool,
  type WorkspaceState,
  workspaceKey,
} from './workspace';

/** The workspace of the current task. It serves as a selector too. */
export function currentWorkspace(layout: LayoutState): WorkspaceState {
  return workspaceOf(layout, layout.activeRightPanelConvId);
}

function workspaceOf({ workspaces }: LayoutState, conversationId: string | null): WorkspaceState {
  return workspaces[workspaceKey(conversationId)] ?? EMPTY_WORKSPACE;
}

function activeToolOf(workspace: WorkspaceState): RightPanelToolId | null {
  const tab = activeResource(workspace);
  return tab ? resourceTool(tab) : null;
}

function storing(layout: LayoutState, workspace: WorkspaceState, conversationId = layout.activeRightPanelConvId) {
  return {
    workspaces: { ...layout.workspaces, [workspaceKey(conversationId)]: workspace },
    activeTool: conversationId === layout.activeRightPanelConvId ? activeToolOf(workspace) : layout.activeTool,
  };
}

function collapsing({ rightPanelByConv: byTask, activeRightPanelConvId: id }: LayoutState, collapsed: boolean) {
  return {
    rightPanelCollapsed: collapsed,
    rightPanelByConv: id === null ? byTask : { ...byTask, [id]: applyUserToggle(getConvState(byTask, id), collapsed) },
  };
}

function requestingFile(layout: LayoutState, path: string | null, line?: number) {
  return {
    requestedOpenFilePath: path,
    requestedOpenFileLine: line,
    requestedOpenFileToken: layout.requestedOpenFileToken + 1,
  };
}

function opening(layout: LayoutState, kind: ResourceKind, ref: string, title: string, activate = true) {
  const resource = resourceDescriptor(kind, ref, title, layout.activeWorkspaceProjectId);
  return storing(layout, openResource(currentWorkspace(layout), resource, activate));
}

/** A tab that the user opens expands the panel, as their own choice, and takes the focus. */
function openingByUser(layout: LayoutState, kind: ResourceKind, ref: string, title: string) {
  return { ...opening(layout, kind, ref, title), ...collapsing(layout, false), workspaceFocusRequested: true };
}

/** Stores the workspace and brings its active tab into view. */
function showing(layout: LayoutState, workspace: WorkspaceState) {
  const tab = activeResource(workspace);
  const isRequested = tab && comparablePath(tab.ref) === comparablePath(layout.requestedOpenFilePath ?? '');
  const line = isRequested ? layout.requestedOpenFileLine : undefined;
  return {
    ...storing(layout, workspace),
    ...(tab && collapsing(layout, false)),
    ...(tab?.kind === 'file' && requestingFile(layout, tab.ref, line)),
  };
}

export function rightPanelActions(set: SetLayout, get: GetLayout) {
  const workspace = () => currentWorkspace(get());

  const actions = {
    /** Makes a task the current one. */
    hydrateRightPanelForConv(conversationId: string | null, projectId: string | null = null): void {
      const next = workspaceOf(get(), conversationId);
      const tab = activeResource(next);
      set({
        rightPanelCollapsed: getConvState(get().rightPanelByConv, conversationId).collapsed,
        activeRightPanelConvId: conversationId,
        activeWorkspaceProjectId: projectId,
        activeTool: activeToolOf(next),
        ...requestingFile(get(), tab?.kind === 'file' ? tab.ref : null),
      });
    },

    setRightPanelCollapsed: (collapsed: boolean) => set(collapsing(get(), collapsed)),
    toggleRightPanel: () => set(collapsing(get(), !get().rightPanelCollapsed)),

    /** For an opening that no click caused: it leaves a panel alone that the user has collapsed. */
    autoOpenRightPanel(conversationId: string): void {
      const { rightPanelByConv, activeRightPanelConvId } = get();
      const before = getConvState(rightPanelByConv, conversationId);
      const next = tryAutoOpen(before);
      if (next === before) return;
      set({
        rightPanelByConv: { ...rightPanelByConv, [conversationId]: next },
        ...(conversationId === activeRightPanelConvId && { rightPanelCollapsed: next.collapsed }),
      });
    },

    /** Forgets the tabs and the panel state of all other tasks. The current one stays: the list may be older than it. */
    retainTasks(conversationIds: readonly string[]): void {
      const { workspaces, rightPanelByConv, activeRightPanelConvId } = get();
      const kept = new Set([...conversationIds, activeRightPanelConvId, null].map(workspaceKey));
      set({ workspaces: retained(workspaces, kept), rightPanelByConv: retained(rightPanelByConv, kept) });
    },

    /** Without a task id it is the current task's. */
    updateWorkspace: (next: WorkspaceState, conversationId?: string | null) =>
      set(storing(get(), next, conversationId)),

    openWorkspaceResource(kind: ResourceKind, ref: string, title: string, activate = true): void {
      if (kind === 'terminal') {
        if (activate) actions.setTerminalOpen(true);
      } else {
        set(activate ? openingByUser(get(), kind, ref, title) : opening(get(), kind, ref, title, false));
      }
    },

    selectWorkspaceResource(id: string): void {
      if (workspace().tabs.some((tab) => tab.id === id)) set(showing(get(), { ...workspace(), activeId: id }));
    },

    closeWorkspaceResource(id: string): void {
      const next = closeResource(workspace(), id);
      if (next !== workspace()) set(showing(get(), next));
    },

    /** Ignores a list that is not exactly the open tabs. */
    reorderWorkspaceResources(ids: readonly string[]): void {
      const { tabs } = workspace();
      if (ids.length !== tabs.length || !tabs.every(({ id }) => ids.includes(id))) return;
      actions.updateWorkspace({ ...workspace(), tabs: tabs.toSorted((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id)) });
    },

    setActiveTool(tool: RightPanelToolId | null): void {
      if (tool) actions.openWorkspaceResource(tool, tool, tool);
      else actions.closeActiveTool();
    },

    /** The same for a tool of the current task. The focus stays where it is, and a collapsed panel stays collapsed. */
    revealTool: (tool: Exclude<RightPanelToolId, 'terminal'>) => set(opening(get(), tool, tool, tool)),

    closeActiveTool(): void {
      const tab = activeResource(workspace());
      if (tab) actions.closeWorkspaceResource(tab.id);
      else set({ activeTool: null });
    },

    toggleTool(tool: RightPanelToolId): void {
      if (tool === 'terminal') actions.setTerminalOpen(!workspace().terminalOpen);
      else actions.setActiveTool(tool === get().activeTool ? null : tool);
    },

    setTerminalOpen: (terminalOpen: boolean) =>
      set({ ...storing(get(), { ...workspace(), terminalOpen }), terminalFocusRequested: terminalOpen }),

    requestOpenFile(path: string, line?: number): void {
      const isLine = line !== undefined && Number.isSafeInteger(line) && line > 0;
      set({
        ...openingByUser(get(), 'file', path, fileNameOf(path)),
        ...requestingFile(get(), path, isLine ? line : undefined),
        quickOpenVisible: false,
      });
    },

    seedSideChat: (sideChatSeed: SideChatSeed) =>
      set({ ...openingByUser(get(), 'sidechat', 'sidechat', TOOL_LABELS.sidechat), sideChatSeed }),
  };
  return actions;
}

/** The map itself when it loses nothing, so that it is not written again. */
function retained<Entry>(map: Record<string, Entry>, keys: Set<string>): Record<string, Entry> {
  const entries = Object.entries(map);
  const kept = entries.filter(([key]) => keys.has(key));
  return kept.length === entries.length ? map : Object.fromEntries(kept);
}
