import { basename, dirname } from 'node:path';
import { app, artifact, clipboard, unexposed, windowControls } from '#bridge';
import { desktop, getMainWindow } from '#platform';
import { asString, handle, userDataPath } from '#services/base';
import { dbPath } from '#services/db';
import { requireInWorkspace } from '#services/git';
import { openExternal } from './external-links';
import { registerUpdateHandlers } from './updater';

/** The requests that belong to no domain. Those on a window act on the main window. */
export function registerShellHandlers(): void {
  handle(unexposed.ping, () => 'pong' as const);
  handle(artifact.openExternal, openExternal);
  registerUpdateHandlers();
  handle(clipboard.writeText, writeClipboard);
  handle(windowControls.minimize, () => getMainWindow()?.minimize());
  handle(windowControls.maximizeToggle, toggleMaximized);
  handle(windowControls.close, closeAfterAnswer);
  handle(windowControls.isMaximized, () => getMainWindow()?.isMaximized() ?? false);
  handle(windowControls.reload, () => getMainWindow()?.reload());
  handle(windowControls.toggleDevTools, () => getMainWindow()?.toggleDevTools());
  handle(app.getDataDir, () => ({ userData: userDataPath(), dbPath: dbPath() }));
  handle(app.openPath, openPath);
  handle(app.getWorkingFolder, workingFolder);
}

async function writeClipboard(text: unknown): Promise<void> {
  if (typeof text !== 'string') throw new Error('text must be a string');
  await desktop().clipboard.writeText(text);
}

function toggleMaximized(): boolean {
  const window = getMainWindow();
  if (window?.isMaximized()) window.unmaximize();
  else window?.maximize();
  return window?.isMaximized() ?? false;
}

/** Closing cuts the connection that the answer travels on. */
function closeAfterAnswer(): void {
  setImmediate(() => getMainWindow()?.close());
}

/** Opening a file can run it, so only what lies in the active workspace is opened, and the data folder itself. */
async function openPath(path: string): Promise<void> {
  if (!asString(path)) throw new Error('path required');
  await desktop().opener.path(path === userDataPath() ? path : requireInWorkspace(path));
}

/** A packaged program lies in a folder named "app", which tells the user nothing: the executable's folder stands for it. */
function workingFolder() {
  const { path, name } = desktop().app;
  const fullPath = basename(path('app')) === 'app' ? dirname(path('exe')) : path('app');
  return { name: basename(fullPath) || name, fullPath };
}
