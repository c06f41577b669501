/*
 * Builds one zustand store from a starting state and four groups of actions, and keeps part of it
 * on disk. The actions here read the current state through `get` and replace fields through `set`.
 * After each `set` the subscriber gets the new and the previous state and hands both to
 * `writeChangedLayout`, which writes the persisted fields that differ. Requests from one view to
 * another travel through the same state, as counters that go up or as seeds that are emptied when
 * taken.
 */
import { create } from 'zustand';
import { combine } from 'zustand/middleware';
import type { ShellKind } from '#bridge';
import type { SettingsLeafId } from '../commands/settings-index';
import { joinParagraphs } from '../drafts';
import { rightPanelActions } from './right-panel';
import { type CustomizeColumn, type GetLayout, initialLayout, type LayoutState, type SetLayout } from './state';
import {
  fitSize,
  type PermissionsMode,
  RIGHT_PANEL_BOUNDS,
  SIDEBAR_BOUNDS,
  TERMINAL_BOUNDS,
  writeChangedLayout,
} from './stored';

/** Layout and navigation: what is open, how wide it is, and what one view asks of another. */
export const useUiStore = create(
  combine(initialLayout(), (set, get) => ({
    ...overlayActions(set),
    ...choiceActions(set, get),
    ...oneShotActions(set, get),
    ...rightPanelActions(set, get),
  })),
);

// Subscribed after creation, so the starting state is not written back by itself. Changes are
// found by identity: a persisted map has to be replaced, because one changed in place would not be
// saved.
useUiStore.subscribe(writeChangedLayout);

function overlayActions(set: SetLayout) {
  return {
    // Opening without a page writes null over any earlier one, so a page asked for once does not
    // carry over to the next opening.
    openSettings: (page?: SettingsLeafId) => set({ settingsOpen: true, settingsInitialTab: page ?? null }),
    closeSettings: () => set({ settingsOpen: false, settingsInitialTab: null }),

    openCustomize: (column?: CustomizeColumn) => set({ customizeOpen: true, customizeInitialColumn: column ?? null }),
    closeCustomize: () => set({ customizeOpen: false, customizeInitialColumn: null }),

    // The id doubles as the open flag: null means that no project view is open.
    openProjectView: (projectViewId: string) => set({ projectViewId }),
    closeProjectView: () => set({ projectViewId: null }),

    openMemory: () => set({ memoryOpen: true }),
    closeMemory: () => set({ memoryOpen: false }),

    openQuickOpen: () => set({ quickOpenVisible: true }),
    closeQuickOpen: () => set({ quickOpenVisible: false }),

    openWorkflowPalette: () => set({ workflowPaletteVisible: true }),
    closeWorkflowPalette: () => set({ workflowPaletteVisible: false }),

    openWorktreeModal: (projectId?: string) =>
      set({ worktreeModalOpen: true, worktreeModalProjectId: projectId ?? null }),
    closeWorktreeModal: () => set({ worktreeModalOpen: false, worktreeModalProjectId: null }),
  };
}

function choiceActions(set: SetLayout, get: GetLayout) {
  return {
    setSidebarCollapsed: (sidebarCollapsed: boolean) => set({ sidebarCollapsed }),
    toggleSidebar: () => set({ sidebarCollapsed: !get().sidebarCollapsed }),
    // Sizes are rounded and clamped before they reach the state, so a drag to 500 pixels leaves
    // the sidebar at 480.
    setSidebarWidth: (pixels: number) => set({ sidebarWidth: fitSize(pixels, SIDEBAR_BOUNDS) }),
    setRightPanelWidth: (pixels: number) => set({ rightPanelWidth: fitSize(pixels, RIGHT_PANEL_BOUNDS) }),
    setTerminalHeight: (pixels: number) => set({ terminalHeight: fitSize(pixels, TERMINAL_BOUNDS) }),
    setActiveShell: (activeShell: ShellKind) => set({ activeShell }),

    setPermissionsMode: (permissionsMode: PermissionsMode) => set({ permissionsMode }),
    setPlanMode: (planMode: boolean) => set({ planMode }),
    togglePlanMode: () => set({ planMode: !get().planMode }),

    // Null removes the tab's draft, while an empty text is kept as a draft of its own. Either way
    // a new map is built and the old one stays untouched.
    setBrowserAddressDraft(tabId: string, text: string | null): void {
      const { [tabId]: _, ...others } = get().browserAddressDrafts;
      set({ browserAddressDrafts: text === null ? others : { ...others, [tabId]: text } });
    },
  };
}

function oneShotActions(set: SetLayout, get: GetLayout) {
  // Reads a field and empties it in one synchronous step, so a second consumer finds only the
  // empty value. Nothing is set when the field is already empty, which spares the subscribers a
  // call. The comparison is by identity, so `empty` has to be a primitive such as '' or null.
  function take<Field extends keyof LayoutState>(field: Field, empty: LayoutState[Field]): LayoutState[Field] {
    const value = get()[field];
    if (value !== empty) set({ [field]: empty });
    return value;
  }

  return {
    // A counter rather than a flag: two requests in a row give two different values, where a flag
    // that is already true would not change.
    requestModelMenu: () => set({ modelMenuRequest: get().modelMenuRequest + 1 }),
    requestSearchFocus: () => set({ searchFocusToken: get().searchFocusToken + 1 }),
    refreshWorkspaceContext: () => set({ workspaceContextRevision: get().workspaceContextRevision + 1 }),

    /** A seed that still waits for the composer is kept, and the new one goes behind it. */
    seedComposeDraft: (text: string) =>
      set({ composeDraft: joinParagraphs(get().composeDraft, text), composeSeedToken: get().composeSeedToken + 1 }),
    consumeComposeDraft: () => take('composeDraft', ''),

    // Unlike a compose seed, a new description replaces one that still waits. The text, the token
    // and the open flag change in a single `set`, so no subscriber sees one without the others.
    seedMemoryDescription: (text: string) =>
      set({ memorySeedDescription: text, memorySeedToken: get().memorySeedToken + 1, memoryOpen: true }),
    consumeMemorySeedDescription: () => take('memorySeedDescription', ''),

    consumeSideChatSeed: () => take('sideChatSeed', null),
    consumeWorkspaceFocus: () => set({ workspaceFocusRequested: false }),
    consumeTerminalFocus: () => set({ terminalFocusRequested: false }),
  };
}
