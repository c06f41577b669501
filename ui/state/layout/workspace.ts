import { asString, type Fields, isRecord } from '#bridge';
import { comparablePath } from './paths';
import { type RightPanelToolId, TOOL_IDS } from './tools';

export type ResourceKind = RightPanelToolId | 'file' | 'artifact';

/** One tab of the right panel. */
export interface WorkspaceResource {
  id: string;
  kind: ResourceKind;
  /** The tool's id, the file's path or the artifact's id. */
  ref: string;
  /** The caption of a file or an artifact. Tool tabs show their label instead. */
  title: string;
  /** The project that the task belonged to when the tab was opened. */
  projectId: string | null;
}

/** What one task has open in the right panel and in the dock. */
export interface WorkspaceState {
  tabs: readonly WorkspaceResource[];
  activeId: string | null;
  terminalOpen: boolean;
  /** Absent means "local". */
  reviewMode?: 'local' | 'pr';
  reviewSelection?: { path: string; staged: boolean } | null;
}

export const EMPTY_WORKSPACE: WorkspaceState = { tabs: [], activeId: null, terminalOpen: false };

/** The new-task screen has a workspace of its own. */
export function workspaceKey(conversationId: string | null): string {
  return conversationId ?? '__new__';
}

/** The id follows from kind and ref alone, so a workspace has one tab for each. */
export function resourceDescriptor(
  kind: ResourceKind,
  ref: string,
  title: string,
  projectId: string | null,
): WorkspaceResource {
  return { id: `${kind}:${kind === 'file' ? comparablePath(ref) : ref}`, kind, ref, title, projectId };
}

export function resourceTool({ kind }: WorkspaceResource): RightPanelToolId {
  if (kind === 'file') return 'files';
  return kind === 'artifact' ? 'artifacts' : kind;
}

export function activeResource({ tabs, activeId }: WorkspaceState): WorkspaceResource | undefined {
  return tabs.find(({ id }) => id === activeId);
}

export function openResource(
  workspace: WorkspaceState,
  resource: WorkspaceResource,
  activate: boolean,
): WorkspaceState {
  const isOpen = workspace.tabs.some(({ id }) => id === resource.id);
  return {
    ...workspace,
    tabs: isOpen ? workspace.tabs : [...workspace.tabs, resource],
    activeId: activate ? resource.id : workspace.activeId,
  };
}

/** The right neighbour takes the place of a closed active tab, or else the left one. */
export function closeResource(workspace: WorkspaceState, id: string): WorkspaceState {
  const position = workspace.tabs.findIndex((tab) => tab.id === id);
  if (position < 0) return workspace;
  const tabs = workspace.tabs.filter((tab) => tab.id !== id);
  const neighbour = tabs[position] ?? tabs.at(-1);
  return { ...workspace, tabs, activeId: workspace.activeId === id ? (neighbour?.id ?? null) : workspace.activeId };
}

/** Keeps of a stored workspace what this version can show. */
export function decodeWorkspace(stored: Fields): WorkspaceState | undefined {
  if (!Array.isArray(stored.tabs)) return undefined;
  const decoded = stored.tabs.flatMap((tab) => decodeResource(tab) ?? []);
  const tabs = [...new Map(decoded.map((tab) => [tab.id, tab])).values()];
  const workspace: WorkspaceState = {
    tabs,
    activeId: tabs.find(({ id }) => id === stored.activeId)?.id ?? null,
    terminalOpen: stored.terminalOpen === true,
  };
  const { reviewMode, reviewSelection: selection } = stored;
  if (reviewMode === 'local' || reviewMode === 'pr') workspace.reviewMode = reviewMode;
  if (isRecord(selection) && typeof selection.path === 'string') {
    workspace.reviewSelection = { path: selection.path, staged: selection.staged === true };
  }
  return workspace;
}

const TAB_KINDS: ResourceKind[] = [...TOOL_IDS.filter((id) => id !== 'terminal'), 'file', 'artifact'];

function decodeResource(stored: unknown): WorkspaceResource | undefined {
  if (!isRecord(stored)) return undefined;
  const { ref, title, projectId } = stored;
  const kind = TAB_KINDS.find((known) => known === stored.kind);
  if (!kind || typeof ref !== 'string' || typeof title !== 'string') return undefined;
  return resourceDescriptor(kind, ref, title, asString(projectId) ?? null);
}
