// The part of a chooser that moves through the disk: the path field with its buttons, the list, and what narrows it.

import { type ChooserOptions, createFolder, type Entry, type Listing, listFolder } from '../../dialogs/calls';
import type { Link } from '../../link';
import { element, icon, textField } from './elements';
import { createEntryList, withCommand } from './entry-list';

interface ViewEvents {
  /** The folder, the selection or the path field has changed. */
  onChange(): void;
  /**
   * Called for a row that is not a folder; the view opens folder rows itself.
   */
  onActivateFile(): void;
}

/**
 * Nothing is listed until the caller first calls `open`; before that the folder is the empty
 * listing below.
 */
export function createFolderView(link: Link, options: ChooserOptions, { onChange, onActivateFile }: ViewEvents) {
  const { kind, filters = [] } = options;
  let folder: Listing = { path: '', name: '', prefix: '', entries: [] };
  // Serves only as the identity of the newest request, by which an older `open` finds out that it
  // has been overtaken.
  let latestOpening: Promise<Listing> | undefined;

  const path = Object.assign(textField('Path'), { oninput: onChange });
  const up = iconButton('up', 'Parent folder', goUp);
  const home = iconButton('home', 'Home folder', () => attempt(() => open('~')));
  const newName = Object.assign(textField('Name of the new folder'), { placeholder: 'Name of the new folder' });
  const newRow = element(
    'div',
    { className: 'bar', hidden: true },
    newName,
    element('button', { onclick: () => attempt(create) }, 'Create'),
  );
  const problem = element('p', { className: 'problem', role: 'alert' });
  // Wrapped in an arrow so that the change event does not arrive in `fill` as its `cursorAt`.
  const hidden = element('input', { type: 'checkbox', onchange: () => fill() });
  const filter = element(
    'select',
    { ariaLabel: 'File type', hidden: filters.length === 0, onchange: () => fill() },
    ...filters.map(({ name }) => element('option', {}, name)),
  );
  const list = createEntryList({
    multiple: kind === 'files',
    onSelect() {
      // Selecting a row drops what was typed. Setting `value` from code fires no input event, so
      // `onChange` has to be called by hand.
      path.value = folder.path;
      onChange();
    },
    // No separator is added between the two, so `prefix` must already end in one.
    onActivate: ({ name, isFolder }) => (isFolder ? attempt(() => open(folder.prefix + name)) : onActivateFile()),
  });

  /** A failure is shown below the list, and the dialog stays as it was. */
  function attempt(work: () => Promise<unknown>): void {
    problem.textContent = '';
    work().catch((error) => {
      problem.textContent = error.message;
    });
  }

  /** False when the user has gone elsewhere before a slow folder answered. */
  async function open(next: string, cursorAt?: string): Promise<boolean> {
    const typedBefore = path.value;
    const opening = link.call(listFolder, next);
    latestOpening = opening;
    // Waits without throwing, so that a failure which comes too late is dropped by the next line
    // just like a late success.
    await Promise.allSettled([opening]);
    if (opening !== latestOpening) return false;
    // A failed listing throws here, before anything has changed, and reaches the user through
    // `attempt`.
    folder = await opening;
    // What the user typed during the wait is kept: if the field went from `/a` to `/ab` meanwhile,
    // the new folder is listed but `/ab` stays.
    if (path.value === typedBefore) {
      path.value = folder.path;
      path.scrollLeft = path.scrollWidth;
      if (path.matches(':focus') && !typedBefore) path.select();
    }
    // Not `disabled`, which would take the button out of the round that `moveFocus` makes. It can
    // still be pressed with the keys, so `goUp` checks for a parent itself.
    up.ariaDisabled = String(!folder.parent);
    fill(cursorAt);
    return true;
  }

  function goUp(): void {
    const { parent, name } = folder;
    // The name of the folder being left goes along as `cursorAt`, to mark in the parent's list
    // where the user came from.
    if (parent) attempt(() => open(parent, name));
  }

  function extensions(): string[] {
    // Without filters the select has no options and its index is -1, which ends here as an empty
    // list: every file fits.
    const chosen = filters[filter.selectedIndex]?.extensions ?? [];
    // `['PNG', 'jpg']` becomes `['.png', '.jpg']`, while a `*` anywhere among them lifts the
    // restriction.
    return chosen.includes('*') ? [] : chosen.map((extension) => `.${extension.toLowerCase()}`);
  }

  function fill(cursorAt?: string): void {
    const endings = extensions();
    const fits = (name: string) => endings.length === 0 || endings.some((end) => name.toLowerCase().endsWith(end));
    // Folders pass whatever the filter says, or the user could not move through them. The rule on
    // leading dots holds for both.
    const shows = ({ name, isFolder }: Entry) =>
      (hidden.checked || !name.startsWith('.')) && (isFolder || (kind !== 'folder' && fits(name)));
    const note = kind === 'folder' ? 'No folders in here' : 'No matching files in here';
    // The count before filtering tells the two cases apart: a folder with nothing but `.git` in it
    // is not called empty.
    list.show(folder.entries.filter(shows), folder.entries.length === 0 ? 'This folder is empty' : note, cursorAt);
    onChange();
  }

  function askForNewName(asking: boolean): void {
    newName.value = '';
    // The row must be visible before its field is focused, as a hidden element takes no focus.
    newRow.hidden = !asking;
    (asking ? newName : list.element).focus();
  }

  async function create(): Promise<void> {
    const name = newName.value.trim();
    if (!name || !folder.path) return;
    // If either call fails, the line after it is not reached, and the row stays open with the name
    // still in it.
    await open(await link.call(createFolder, folder.path, name));
    askForNewName(false);
  }

  function onKey(event: KeyboardEvent, focused: Element | null): boolean {
    const { key } = event;
    const inList = focused === list.element;
    // Backspace goes up only from the list; in a text field it has to go on deleting.
    if ((event.altKey && key === 'ArrowUp') || (inList && key === 'Backspace')) goUp();
    else if (event.altKey && key === 'Home') home.click();
    else if (withCommand(event) && key === 'h') hidden.click();
    else if (withCommand(event) && key === 'l') editPath();
    else if (key === 'Escape' && !newRow.hidden) askForNewName(false);
    else if (key === 'Enter' && focused === newName) attempt(create);
    else if (key === 'ArrowDown' && focused === path) {
      list.element.focus();
      list.onKey(event);
    } else if (inList && (withCommand(event) ? key === 'v' : key === '/' || key === '~')) {
      // The key is not taken: it goes on to type or paste into the field.
      editPath();
      return false;
    } else return inList && list.onKey(event);
    return true;
  }

  function editPath(): void {
    path.focus();
    path.select();
  }

  const newFolder = options.canCreateFolder && element('button', { onclick: () => askForNewName(true) }, 'New folder');
  return {
    parts: [element('div', { className: 'bar' }, up, home, path, newFolder), newRow, list.element, problem],
    settings: [filter, element('label', {}, hidden, 'Show hidden')],
    path,
    // A function, because `open` replaces the listing and a plain property would keep the first
    // one.
    folder: () => folder,
    selection: list.selection,
    /** Those of the chosen filter, each with its dot; none when every file fits. */
    extensions,
    open,
    attempt,
    onKey,
  };
}

function iconButton(name: 'up' | 'home', title: string, onclick: () => void): HTMLButtonElement {
  return element('button', { className: 'icon', title, ariaLabel: title, onclick }, icon(name));
}
