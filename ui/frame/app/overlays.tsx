/*
 * Mounts each overlay only while the layout store says it is open, so its local state is gone once
 * it closes. `While` follows a single flag and renders nothing until it is true. The project view
 * hangs on an id instead, which also serves as its key: going from one project to another mounts a
 * fresh view.
 */
import type { ReactNode } from 'react';
import { useUiStore } from '#ui/state';
import { ArtifactEditorHost } from '#ui/transcript';
import { GuardedOverlay } from './guarded';
import { FrameSlots } from './slots';

/** The views that a flag of the layout store opens. Which lies above which is decided by their layers. */
export function Overlays() {
  const projectId = useUiStore((ui) => ui.projectViewId);
  const { closeSettings, closeProjectView } = useUiStore.getState();
  return (
    <>
      <While flag="customizeOpen" what="The Customize view">
        <FrameSlots.CustomizeView />
      </While>
      <While flag="settingsOpen" what="The settings">
        <FrameSlots.SettingsDialog onClose={closeSettings} />
      </While>
      {projectId !== null && (
        <GuardedOverlay key={projectId} what="This project" onClose={closeProjectView}>
          <FrameSlots.ProjectHome projectId={projectId} onClose={closeProjectView} />
        </GuardedOverlay>
      )}
      <ArtifactEditorHost />
      <While flag="memoryOpen" what="The memory">
        <FrameSlots.MemoryModal />
      </While>
      <While flag="worktreeModalOpen" what="The worktrees">
        <FrameSlots.WorktreeManagerModal />
      </While>
      <While flag="quickOpenVisible" what="The file search">
        <FrameSlots.QuickOpenPalette />
      </While>
      <While flag="workflowPaletteVisible" what="The command menu">
        <FrameSlots.WorkflowPalette />
      </While>
    </>
  );
}

/**
 * Spells out six names, from `customizeOpen` to `workflowPaletteVisible`, so a mistyped flag does
 * not compile.
 */
type Flag =
  `${'customize' | 'settings' | 'memory' | 'worktreeModal'}Open` | `${'quickOpen' | 'workflowPalette'}Visible`;

function While({ flag, what, children }: { flag: Flag; what: string; children: ReactNode }) {
  const open = useUiStore((ui) => ui[flag]);
  if (!open) return null;
  // This `onClose` serves the dialog that shows a failure. For "The memory" it writes `{
  // memoryOpen: false }`, which unmounts the broken view.
  return (
    <GuardedOverlay what={what} onClose={() => useUiStore.setState({ [flag]: false })}>
      {children}
    </GuardedOverlay>
  );
}
