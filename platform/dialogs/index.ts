// The back end's half of the dialogs, which the bridge script draws (page/dialogs).

import { basename } from 'node:path';
import type { AppWindow, Dialogs, Windows } from '../contract';
import type { Call } from '../link';
import { revealWindow } from '../reveal';
import type { MainPage } from '../server/page';
import { type ChooserOptions, createFolder, listFolder, locate, showChooser, showMessage } from './calls';
import * as disk from './disk';

export function createDialogs(page: MainPage, windows: Windows): Dialogs {
  let lastDialog: Promise<unknown> = Promise.resolve();
  let choosing = false;

  /** One dialog at a time. Without a page, or when it reloads or goes away, the dialog counts as cancelled. */
  function enqueue<Answer>(cancelled: Answer, ask: () => Promise<Answer>): Promise<Answer> {
    const answer = lastDialog
      .then(() => {
        bringBack(windows.main());
        return ask();
      })
      .catch(() => cancelled);
    lastDialog = answer;
    return answer;
  }

  function choose(options: ChooserOptions): Promise<string[]> {
    return enqueue([], () => {
      choosing = true;
      return page.call(showChooser, options).finally(() => {
        choosing = false;
      });
    });
  }

  /** At all other times the page sees no more of the disk than its requests allow. */
  function whileChoosing<Args extends unknown[], Result>(
    call: Call<Args, Result>,
    handler: (...args: Args) => Promise<Result>,
  ): void {
    page.answer(call, (...args) => {
      if (!choosing) throw new Error('No dialog is open.');
      return handler(...args);
    });
  }
  whileChoosing(locate, disk.locate);
  whileChoosing(listFolder, disk.listFolder);
  whileChoosing(createFolder, disk.createFolder);

  return {
    openFiles: ({ filters }) => choose({ kind: 'files', title: 'Open files', filters }),
    async openFolder({ title = 'Choose a folder', create }) {
      const [path] = await choose({ kind: 'folder', title, canCreateFolder: create });
      return path ?? null;
    },
    async saveFile({ name, filters }) {
      const [path] = await choose({ kind: 'save', title: 'Save as', name: basename(name), filters });
      return path ?? null;
    },
    message: (options) => enqueue(options.cancelId, () => page.call(showMessage, options)),
  };
}

/** Nobody could answer in a window that is out of sight. */
function bringBack(window: AppWindow | null): void {
  if (window && (!window.isVisible() || window.isMinimized())) revealWindow(window);
}
