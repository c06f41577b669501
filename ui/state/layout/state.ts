import type { SeedKind } from '#bridge';
import type { SettingsLeafId } from '../commands/settings-index';
import { readLayout } from './stored';
import type { RightPanelToolId } from './tools';

export const CUSTOMIZE_COLUMNS = ['skills', 'connectors', 'plugins'] as const;
export type CustomizeColumn = (typeof CUSTOMIZE_COLUMNS)[number];

/** What the side chat forks its task from. */
export interface SideChatSeed {
  sourceConversationId: string;
  sourceMessageId: string;
  seedKind: SeedKind;
  seedContent: string;
}

export const initialLayout = () => ({
  ...readLayout(),

  settingsOpen: false,
  settingsInitialTab: null as SettingsLeafId | null,
  customizeOpen: false,
  customizeInitialColumn: null as CustomizeColumn | null,
  projectViewId: null as string | null,
  memoryOpen: false,
  quickOpenVisible: false,
  /** The command menu. */
  workflowPaletteVisible: false,
  worktreeModalOpen: false,
  worktreeModalProjectId: null as string | null,

  /** The current task: the one whose workspace and panel state are shown. */
  activeRightPanelConvId: null as string | null,
  activeWorkspaceProjectId: null as string | null,
  /** The tool of the current task's active tab. Without one the panel shows its home view. */
  activeTool: null as RightPanelToolId | null,
  /** Addresses that were typed and not yet submitted, by browser tab. */
  browserAddressDrafts: {} as Record<string, string>,
  /** The composer's choice while no task exists. The plan store knows the mode of a task. */
  planMode: false,

  // One view asks another to act once: by raising a counter, or by a value that the other consumes.
  modelMenuRequest: 0,
  searchFocusToken: 0,
  /** Raised when the files or the repository of the workspace may have changed. */
  workspaceContextRevision: 0,
  workspaceFocusRequested: false,
  terminalFocusRequested: false,
  composeDraft: '',
  composeSeedToken: 0,
  memorySeedDescription: '',
  memorySeedToken: 0,
  sideChatSeed: null as SideChatSeed | null,
  requestedOpenFilePath: null as string | null,
  requestedOpenFileLine: undefined as number | undefined,
  requestedOpenFileToken: 0,
});

export type LayoutState = ReturnType<typeof initialLayout>;
export type SetLayout = (change: Partial<LayoutState>) => void;
export type GetLayout = () => LayoutState;
