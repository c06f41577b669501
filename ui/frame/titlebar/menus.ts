// What the menu bar offers.

import { useEffect, useState } from 'react';
import { errorMessage } from '#bridge';
import { commandById, executeCommand, request, shortcutHint, toast, useSettingsStore, useUiStore } from '#ui/state';

/**
 * A row that can be chosen. The same shape serves application commands, editing commands and plain
 * functions.
 */
export interface MenuAction {
  label: string;
  /** Only a label: the keys themselves reach the focused field, the application's shortcuts or the browser. */
  shortcut?: string;
  disabled?: boolean;
  /** It acts on the field that had the focus before the menu took it. */
  editsField?: boolean;
  run(): unknown;
}

/**
 * Told apart by shape: a string is a separator, an object with "heading" is a title, and the rest
 * can be chosen.
 */
export type MenuEntry = MenuAction | { heading: string } | 'separator';

export interface Menu {
  label: string;
  entries: MenuEntry[];
}

/**
 * Builds the menus again at each render, so labels that depend on the theme, the right panel or
 * the window's size follow their state.
 */
export function useMenus(onSettingsClick: () => void): Menu[] {
  const dark = useSettingsStore((store) => store.settings.themeMode === 'dark');
  const rightPanelCollapsed = useUiStore((ui) => ui.rightPanelCollapsed);
  const maximized = useMaximized();
  // Taken without subscribing, as these are called and not shown.
  const { toggleSidebar, toggleRightPanel } = useUiStore.getState();
  const controls = window.api.window;

  const file: MenuEntry[] = [
    ...['task.new', 'task.search', 'app.commands', 'files.find'].map(command),
    'separator',
    { label: 'Open folder…', run: chooseWorkingFolder },
    'separator',
    { label: 'Exit Oskavel', run: () => request(controls.close()) },
  ];
  // Apart from Paste, these go through the browser's own commands. All of them need the focus back
  // in the field first, which "editsField" asks for.
  const edit: MenuEntry[] = [
    editing('Undo', 'Ctrl+Z', 'undo'),
    editing('Redo', 'Ctrl+Shift+Z', 'redo'),
    'separator',
    editing('Cut', 'Ctrl+X', 'cut'),
    editing('Copy', 'Ctrl+C', 'copy'),
    { label: 'Paste', shortcut: 'Ctrl+V', editsField: true, run: paste },
    'separator',
    editing('Select all', 'Ctrl+A', 'selectAll'),
  ];
  const view: MenuEntry[] = [
    { label: 'Toggle sidebar', shortcut: 'Ctrl+B', run: toggleSidebar },
    { label: rightPanelCollapsed ? 'Show artifacts panel' : 'Hide artifacts panel', run: toggleRightPanel },
    'separator',
    { label: dark ? 'Switch to light mode' : 'Switch to dark mode', run: useSettingsStore.getState().toggleThemeMode },
    { label: 'Settings', shortcut: 'Ctrl+,', run: onSettingsClick },
  ];
  const windowEntries: MenuEntry[] = [
    { label: 'Minimize', run: () => request(controls.minimize()) },
    { label: maximized ? 'Restore' : 'Maximize', run: () => request(controls.maximizeToggle()) },
    'separator',
    { label: 'Reload', shortcut: 'Ctrl+R', run: () => request(controls.reload()) },
    { label: 'Toggle DevTools', shortcut: 'Ctrl+Shift+I', run: () => request(controls.toggleDevTools()) },
  ];
  const help: MenuEntry[] = [
    {
      label: 'About Oskavel',
      run: () => toast.info('Oskavel — a local-first coding harness with your choice of provider'),
    },
    ...['app.github', 'app.issue'].map(command),
  ];

  return [
    { label: 'File', entries: file },
    { label: 'Edit', entries: edit },
    { label: 'View', entries: view },
    { label: 'Window', entries: windowEntries },
    { label: 'Help', entries: help },
  ];
}

/** All menus in one, for a window that has no room for five buttons. */
export function joinMenus(menus: Menu[]): Menu {
  // Each label becomes a heading over its entries: File with 3 entries and Edit with 2 give a list
  // of 7.
  return { label: 'Menu', entries: menus.flatMap(({ label, entries }) => [{ heading: label }, ...entries]) };
}

/**
 * Turns an application command into a row. Whether it is disabled is asked when the menus are
 * built, not when the row is chosen, and a command without such a test counts as available.
 */
function command(id: string): MenuAction {
  const found = commandById(id);
  return {
    label: found.label,
    shortcut: shortcutHint(found),
    disabled: Boolean(found.unavailable?.()),
    run: () => executeCommand(found),
  };
}

/**
 * The shortcut is just shown. Choosing the row runs the browser command on whatever has the focus
 * by then.
 */
function editing(label: string, shortcut: string, browserCommand: string): MenuAction {
  return { label, shortcut, editsField: true, run: () => document.execCommand(browserCommand) };
}

/** The browser refuses a page's own paste command. Inserted this way, the text can still be undone. */
async function paste(): Promise<void> {
  try {
    const text = await navigator.clipboard.readText();
    // Read after the wait for the clipboard, so the text goes to what has the focus at that
    // moment.
    const focused = document.activeElement;
    // The attribute marks the terminal panel, so this holds for the widget's input inside it.
    if (focused?.closest('[data-terminal-id]')) pasteIntoTerminal(focused, text);
    else if (text) document.execCommand('insertText', false, text);
  } catch (error) {
    toast.error(`Could not paste: ${errorMessage(error)}`);
  }
}

/** The shell would take inserted text for typing, and run each of its lines. */
function pasteIntoTerminal(terminal: Element, text: string): void {
  // Carries the text in the form that a paste by keyboard has, so the widget handles it as one:
  // "one\ntwo" reaches the shell as a single paste with a carriage return between the words.
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  terminal.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
}

async function chooseWorkingFolder(): Promise<void> {
  const picked = await request(window.api.files.pickWorkdir());
  if (!picked.success) return toast.error('Could not open folder picker');
  // The picker worked but nothing was picked, which is no error and changes nothing.
  if (!picked.data) return;
  const folder = await request(window.api.files.setWorkdir(picked.data.path));
  if (!folder.success) return toast.error(folder.error);
  // Comes after the folder has been set, so what is refreshed belongs to the new one.
  useUiStore.getState().refreshWorkspaceContext();
  toast.success(`Working folder set: ${folder.data.name}`);
}

/**
 * False until the window answers, and still false if that request fails. Later changes arrive
 * through the subscription.
 */
function useMaximized(): boolean {
  const [maximized, setMaximized] = useState(false);
  useEffect(() => {
    request(window.api.window.isMaximized()).then((answer) => answer.success && setMaximized(answer.data));
    // The returned function ends the subscription when the component unmounts.
    return window.api.window.onMaximizedChanged(setMaximized);
  }, []);
  return maximized;
}
