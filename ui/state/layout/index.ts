export { openWorkspaceFile } from './open-file';
export { comparablePath, fileNameOf, joinWorkspacePath } from './paths';
export { decodeFlag, decodeIds, persisted, STORAGE_KEYS } from './persisted';
export { currentWorkspace } from './right-panel';
export { CUSTOMIZE_COLUMNS, type CustomizeColumn, type SideChatSeed } from './state';
export { useUiStore } from './store';
export {
  type PermissionsMode,
  RIGHT_COLLAPSED_PX,
  RIGHT_PANEL_BOUNDS,
  SIDEBAR_BOUNDS,
  SIDEBAR_COLLAPSED_PX,
  TERMINAL_BOUNDS,
} from './stored';
export { type RightPanelToolId, TOOL_IDS, TOOL_LABELS } from './tools';
export {
  activeResource,
  EMPTY_WORKSPACE,
  type WorkspaceResource,
  type WorkspaceState,
  workspaceKey,
} from './workspace';
