/*
 * Connects the file requests of the interface to the functions that list, read, attach and open
 * files. Paths in requests are first resolved against a workspace, that of the given task or else
 * the active one, and only the resolved path goes on to the file functions. Requests about the
 * working folder read or change the active workspace, which later requests without a task then
 * use.
 */
import { basename } from 'node:path';
import { type FileOpenTarget, files, type ProcessedFile, type WorkdirInfo } from '#bridge';
import { desktop } from '#platform';
import { asString, handle } from '#services/base';
import { getTaskWorkspace } from '#services/conversations';
import { clearActiveWorkspace, getActiveWorkspace, setActiveWorkspace } from '#services/settings';
import { processFiles } from './attachments';
import { listDir, walkProject } from './browse';
import { requireAttachable, requireInWorkspace } from './confinement';
import { readText } from './text';
import { openInVSCode } from './vs-code';

const PICKER_FILTERS = [
  {
    name: 'Supported',
    extensions: 'txt md mdx py js ts tsx jsx html css json csv tsv yaml yml pdf png jpg jpeg gif webp'.split(' '),
  },
  { name: 'All files', extensions: ['*'] },
];

/** A path that the interface sends is confined to the task's folder. One that the user picks in a dialog is not. */
export function registerFilesHandlers(): void {
  handle(files.listDir, (path, taskId?) => listDir(confined('dirPath', path, taskId)));
  handle(files.readText, (path, taskId?) => readText(confined('filePath', path, taskId)));
  handle(files.walkProject, (path, taskId?) => walkProject(confined('rootPath', path, taskId)));
  handle(files.process, attach);
  handle(files.getWorkdir, (taskId?) => workdirInfo(getTaskWorkspace(taskId)));
  handle(files.pickWorkdir, pickWorkdir);
  // This path is not confined, because it sets the boundary that other requests are held to.
  handle(files.setWorkdir, (path) => workdirInfo(setActiveWorkspace(path).path));
  handle(files.clearWorkdir, clearWorkdir);
  handle(files.openPicker, async () => processFiles(await desktop().dialogs.openFiles({ filters: PICKER_FILTERS })));
  handle(files.openInVSCode, (target) => openWith(openInVSCode, target));
  handle(files.openInExplorer, (target) => openWith(desktop().opener.path, target));
}

/**
 * `argument` only names the field in the error, as in "dirPath required".
 */
function confined(argument: string, path: string, taskId?: string): string {
  if (!asString(path)) throw new Error(`${argument} required`);
  return requireInWorkspace(path, getTaskWorkspace(taskId));
}

function attach(paths: string[], taskId?: string): Promise<ProcessedFile[]> {
  if (!Array.isArray(paths)) throw new Error('paths must be an array');
  if (paths.some((path) => typeof path !== 'string')) throw new Error('paths must be an array of strings');
  const workspace = getTaskWorkspace(taskId);
  // All paths are checked before `processFiles` starts, so one path outside fails the request
  // before any file is processed.
  return processFiles(paths.map((path) => requireAttachable(path, workspace)));
}

/**
 * Only reports the choice, or null when the dialog gives none. The workspace changes when
 * `files.setWorkdir` is called.
 */
async function pickWorkdir(): Promise<WorkdirInfo | null> {
  const path = await desktop().dialogs.openFolder({});
  return path ? workdirInfo(path) : null;
}

function clearWorkdir(): WorkdirInfo {
  clearActiveWorkspace();
  // Read again after clearing, so that the answer shows the workspace now in force.
  return workdirInfo(getActiveWorkspace());
}

function workdirInfo(path: string): WorkdirInfo {
  // The top of a file system has no name of its own.
  return { path, name: basename(path) || path };
}

async function openWith(open: (path: string) => Promise<void>, target?: FileOpenTarget): Promise<{ path: string }> {
  // A missing or empty `targetPath` means the workspace itself. The resolved path is what gets
  // opened and returned, which also gives `openInVSCode` the absolute path it needs.
  const path = requireInWorkspace(target?.targetPath || '.', getTaskWorkspace(target?.conversationId));
  await open(path);
  return { path };
}
