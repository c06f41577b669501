import { useCallback } from 'react';
import type { IpcResult, ProjectWalk } from '#bridge';
import { request, useUiStore } from '#ui/state';
import { type Source, useSource } from './use-source';

interface FileIndex extends ProjectWalk {
  root: string;
}

/** The files of a task's folder. They are read again when the task is given another folder. */
export function useFileIndex(taskId: string | null): Source<FileIndex> {
  const revision = useUiStore((ui) => ui.workspaceContextRevision);
  return useSource(useCallback(() => readFileIndex(taskId ?? undefined), [taskId, revision]));
}

async function readFileIndex(taskId?: string): Promise<IpcResult<FileIndex>> {
  const folder = await request(window.api.files.getWorkdir(taskId));
  if (!folder.success) return { success: false, error: folder.error || 'No workspace.' };
  const root = folder.data.path;
  const walk = await request(window.api.files.walkProject(root, taskId));
  if (!walk.success) return { success: false, error: walk.error || 'Could not index files' };
  // Names that are not valid UTF-8 arrive with their odd letters replaced, and two of them may then read alike.
  return { success: true, data: { ...walk.data, root, files: [...new Set(walk.data.files)] } };
}
