// Every view that the root mounts. Heavy ones are entered through `onDemand`, and load when they are first shown.

import type { ComponentType } from 'react';
import { ApiKeyModal, ChatView } from '#ui/composer';
import { TaskContext, WorktreeManagerModal } from '#ui/git';
import { onDemand } from '#ui/kit';
import { QuickOpenPalette, ToolsPanel, WorkflowPalette } from '#ui/panels';
import { ProjectHome } from '../projects/project-home';
import { Sidebar } from '../sidebar/sidebar';
import { TerminalDock } from '../terminal/terminal-dock';
import { Titlebar } from '../titlebar/titlebar';

interface Slots {
  Titlebar: ComponentType<{ onSettingsClick(): void }>;
  /** Draws the gap or resize handle on its right too. */
  Sidebar: ComponentType;
  /** It shows `TaskContext` under the message field. */
  ChatView: ComponentType<{ TaskContext: ComponentType }>;
  TaskContext: ComponentType;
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

export const FrameSlots: Slots = {
  Titlebar,
  Sidebar,
  ChatView,
  TaskContext,
  ToolsPanel,
  TerminalDock,

  ApiKeyModal,
  ProjectHome,
  SettingsDialog: onDemand(async () => (await import('#ui/settings')).SettingsDialog),
  CustomizeView: onDemand(async () => (await import('#ui/customize')).CustomizeView),
  MemoryModal: onDemand(async () => (await import('#ui/customize')).MemoryModal),
  WorktreeManagerModal,
  QuickOpenPalette,
  WorkflowPalette,
};
