import { request } from '../request';
import { isAbsolutePath, joinWorkspacePath } from './paths';
import { useUiStore } from './store';

/** Opens a file's tab by a path that may be relative to the task's folder, as models and git write it. */
export async function openWorkspaceFile(path: string, line?: number): Promise<void> {
  const { activeRightPanelConvId: taskId, requestOpenFile } = useUiStore.getState();
  if (isAbsolutePath(path)) return requestOpenFile(path, line);
  const folder = await request(window.api.files.getWorkdir(taskId ?? undefined));
  if (taskId !== useUiStore.getState().activeRightPanelConvId) return;
  // Without a folder the tab still opens, and tells why the file cannot be read.
  requestOpenFile(folder.success ? joinWorkspacePath(folder.data.path, path) : path, line);
}
