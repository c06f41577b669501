// Every view that the root mounts. Heavy ones are entered with `lazy`, and load when they are first shown.

import type { ComponentType } from 'react';
import { ProjectHome } from '../projects/project-home';
import { Sidebar } from '../sidebar/sidebar';
import { TerminalDock } from '../terminal/terminal-dock';
import { Titlebar } from '../titlebar/titlebar';

interface Slots {
  Titlebar: ComponentType<{ onSettingsClick(): void }>;
  /** Draws the gap or resize handle on its right too. */
  Sidebar: ComponentType;
  ChatView: ComponentType;
  ToolsPanel: ComponentType<{ onCollapse(): void }>;
  /** Draws the gap or resize handle above it too, and nothing while it is closed. */
  TerminalDock: ComponentType;

  // These are mounted only while they are open.
  ApiKeyModal: ComponentType<{ required: boolean; onComplete(): void; onUseLocalModel(): void }>;
  ProjectHome: ComponentType<{ projectId: string; onClose(): void }>;
  SettingsDialog: ComponentType<{ onClose(): void }>;
  CustomizeView: ComponentType;
  MemoryModal: ComponentType;
  WorktreeManagerModal: ComponentType;
  QuickOpenPalette: ComponentType;
  WorkflowPalette: ComponentType;
}

const Nothing = () => null;

export const FrameSlots: Slots = {
  Titlebar,
  Sidebar,
  ChatView: Nothing,
  ToolsPanel: Nothing,
  TerminalDock,

  ApiKeyModal: Nothing,
  ProjectHome,
  SettingsDialog: Nothing,
  CustomizeView: Nothing,
  MemoryModal: Nothing,
  WorktreeManagerModal: Nothing,
  QuickOpenPalette: Nothing,
  WorkflowPalette: Nothing,
};
