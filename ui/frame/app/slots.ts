// Every view that the root mounts. Heavy ones are entered with `lazy`, and load when they are first shown.

import type { ComponentType } from 'react';
import { ApiKeyModal, ChatView } from '#ui/composer';
import { onDemand } from '#ui/kit';
import { QuickOpenPalette, ToolsPanel, WorkflowPalette } from '#ui/panels';
import { useUiStore } from '#ui/state';
import { ProjectHome } from '../projects/project-home';
import { Sidebar } from '../sidebar/sidebar';
import { TerminalDock } from '../terminal/terminal-dock';
import { Titlebar } from '../titlebar/titlebar';
import { overlayNotBuilt } from './not-built';

interface Slots {
  Titlebar: ComponentType<{ onSettingsClick(): void }>;
  /** Draws the gap or resize handle on its right too. */
  Sidebar: ComponentType;
  ChatView: ComponentType;
  ToolsPanel: ComponentType<{ onCollapse(): void }>;
  /** Draws the gap or resize handle above it too, and nothing while it is closed. */
  TerminalDock: ComponentType;

  // These are mounted only while they are open.
  ApiKeyModal: ComponentType<{ required: boolean; onComplete(): void; onUseLocal(): void }>;
  ProjectHome: ComponentType<{ projectId: string; onClose(): void }>;
  SettingsDialog: ComponentType<{ onClose(): void }>;
  CustomizeView: ComponentType;
  MemoryModal: ComponentType;
  WorktreeManagerModal: ComponentType;
  QuickOpenPalette: ComponentType;
  WorkflowPalette: ComponentType;
}

const ui = useUiStore.getState();

/** Until there is an editor for it, the line that asked for a memory goes back to the composer. */
function returnMemorySeed(): void {
  ui.closeMemory();
  const line = ui.consumeMemorySeedDescription();
  if (line) ui.seedComposeDraft(line);
}

export const FrameSlots: Slots = {
  Titlebar,
  Sidebar,
  ChatView,
  ToolsPanel,
  TerminalDock,

  ApiKeyModal,
  ProjectHome,
  SettingsDialog: onDemand(async () => (await import('#ui/settings')).SettingsDialog),
  CustomizeView: overlayNotBuilt('The Customize view', ui.closeCustomize),
  MemoryModal: overlayNotBuilt('The memory dialog', returnMemorySeed),
  WorktreeManagerModal: overlayNotBuilt('The worktree manager', ui.closeWorktreeModal),
  QuickOpenPalette,
  WorkflowPalette,
};
