// The dialog for opening files, choosing a folder and saving: what each of them makes of the user's choice.

import { type ChooserOptions, listFolder, locate, type Place } from '../../dialogs/calls';
import type { Link } from '../../link';
import { answerButton, element, textField } from './elements';
import { withCommand } from './entry-list';
import { createFolderView } from './folder-view';
import { askMessage } from './message';
import type { Modal, Stage } from './stage';

const LAST_FOLDER_KEY = 'oskavel.dialogs.lastFolder';
const EXTENSION = /(?<=.)\.[^.]+$/;

export function askChooser(stage: Stage, link: Link, options: ChooserOptions): Promise<string[]> {
  return stage.show((close) => createChooser(stage, link, options, close));
}

function createChooser(stage: Stage, link: Link, options: ChooserOptions, close: (paths: string[]) => void): Modal {
  const { kind, title } = options;
  const view = createFolderView(link, options, { onChange: follow, onActivateFile: confirm });
  const name = textField('Name', options.name);
  const primary = answerButton({ files: 'Open', folder: 'Choose', save: 'Save' }[kind], confirm);
  const cancel = () => close([]);
  const isPathEdited = () => view.path.value !== view.folder().path;
  const find = (typed: string) => link.call(locate, view.folder().path, typed);

  function follow(): void {
    const [first] = view.selection();
    if (kind === 'save' && first && !first.isFolder) name.value = first.name;
    if (kind === 'files') primary.disabled = !first && !isPathEdited();
    if (kind === 'folder')
      primary.textContent = isPathEdited() ? 'Choose' : `Choose “${(first ?? view.folder()).name}”`;
  }

  function finish(paths: string[]): void {
    close(paths);
    localStorage.setItem(LAST_FOLDER_KEY, view.folder().path);
  }

  function confirm(): void {
    view.attempt(async () => {
      // A path that was typed counts also when Enter was not pressed after it.
      if (isPathEdited() && !(await goToTypedPath())) return;
      await { files: openSelection, folder: chooseFolder, save }[kind]();
    });
  }

  /** True when that was a folder, which is shown now. A file is taken as the answer. */
  async function goToTypedPath(): Promise<boolean> {
    const place = await find(unquoted(view.path.value));
    // What has no extension and does not exist is a mistyped folder, and no file to save.
    const isNewFile = kind === 'save' && place.kind === 'free' && EXTENSION.test(place.name);
    if (kind === 'folder' || (place.kind !== 'file' && !isNewFile)) return view.open(place.path);
    if (kind === 'save') await saveAt(place);
    else finish([place.path]);
    return false;
  }

  async function openSelection(): Promise<void> {
    const { prefix } = view.folder();
    const selection = view.selection();
    const files = selection.filter(({ isFolder }) => !isFolder);
    if (files.length > 0) finish(files.map((file) => prefix + file.name));
    else if (selection[0]) await view.open(prefix + selection[0].name);
  }

  async function chooseFolder(): Promise<void> {
    const { path, prefix } = view.folder();
    const [selected] = view.selection();
    if (!path) return;
    // Only a folder that can still be read is an answer.
    finish([(await link.call(listFolder, selected ? prefix + selected.name : path)).path]);
  }

  async function save(): Promise<void> {
    const [selected] = view.selection();
    if (selected?.isFolder) return openSelection();
    const typed = unquoted(name.value);
    if (!typed) throw new Error('Give the file a name.');
    let place = await find(typed);
    const [extension] = view.extensions();
    if (place.kind !== 'folder' && extension && !EXTENSION.test(place.name)) place = await find(place.path + extension);
    if (place.kind !== 'folder') return saveAt(place);
    await view.open(place.path);
    name.value = options.name ?? '';
  }

  async function saveAt(place: Place): Promise<void> {
    // While the back end was looking, the user may have cancelled, or pressed again and been asked already.
    if (!stage.isOnTop(dialog)) return;
    if (place.kind === 'free' || (await mayReplace(stage, place))) finish([place.path]);
  }

  function onKey(event: KeyboardEvent, focused: Element | null): boolean {
    if (event.key !== 'Enter') return view.onKey(event, focused);
    if (withCommand(event)) confirm();
    else if (focused === view.path && isPathEdited()) view.attempt(goToTypedPath);
    else if (focused instanceof HTMLButtonElement || focused instanceof HTMLSelectElement) return false;
    else if (!view.onKey(event, focused)) confirm();
    return true;
  }

  primary.className = 'primary';
  (kind === 'save' ? name : view.path).autofocus = true;
  name.setSelectionRange(0, name.value.replace(EXTENSION, '').length);
  const dialog = element(
    'dialog',
    { className: 'chooser', ariaLabel: title },
    element('h1', {}, title),
    ...view.parts,
    kind === 'save' && element('label', { className: 'bar' }, 'Name', name),
    element(
      'footer',
      {},
      element('div', { className: 'bar' }, ...view.settings),
      answerButton('Cancel', cancel),
      primary,
    ),
  );
  view.attempt(() => view.open(localStorage.getItem(LAST_FOLDER_KEY) || '~').catch(() => view.open('~')));
  return { dialog, cancel, onKey };
}

async function mayReplace(stage: Stage, { name, path }: Place): Promise<boolean> {
  const answer = await askMessage(stage, {
    type: 'warning',
    title: 'Replace the file?',
    message: `“${name}” exists already. What it holds now will be lost.`,
    detail: path,
    buttons: ['Cancel', 'Replace'],
    defaultId: 0,
    cancelId: 0,
  });
  return answer === 1;
}

/** Terminals and file managers put quotes around a path that they copy. */
function unquoted(typed: string): string {
  return typed.trim().replace(/^(["'])(.*)\1$/, '$2');
}
