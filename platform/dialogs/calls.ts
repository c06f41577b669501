import { linkCall } from '../link';

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface MessageOptions {
  type: 'question' | 'warning';
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  /** Also the answer when the dialog is closed or cannot be shown. */
  cancelId: number;
}

export interface ChooserOptions {
  kind: 'files' | 'folder' | 'save';
  title: string;
  filters?: FileFilter[];
  canCreateFolder?: boolean;
  /** The name proposed for saving. */
  name?: string;
}

export interface Entry {
  name: string;
  isFolder: boolean;
}

export interface Listing {
  path: string;
  name: string;
  /** What stands before an entry's name in its path. */
  prefix: string;
  /** Absent at the root. */
  parent?: string;
  /** Folders first, then by name. */
  entries: Entry[];
}

export interface Place {
  path: string;
  name: string;
  /** `free`: nothing is there, but the folder above it exists. */
  kind: 'folder' | 'file' | 'free';
}

// Answered by the page, once the user has.
export const showMessage = linkCall<[options: MessageOptions], number>('message');
/** No paths: cancelled. */
export const showChooser = linkCall<[options: ChooserOptions], string[]>('chooser');

// Answered by the back end while a chooser is open. They fail with a sentence for the user.
/** `typed` may begin with `~`, be a file URL, or count from `folder`. */
export const locate = linkCall<[folder: string, typed: string], Place>('locate');
export const listFolder = linkCall<[path: string], Listing>('list-folder');
/** Answers the new folder's path. */
export const createFolder = linkCall<[parent: string, name: string], string>('create-folder');
