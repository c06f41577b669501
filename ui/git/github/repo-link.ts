// The repository of each project, shared by the views that show and change it.

import { useEffect } from 'react';
import { create } from 'zustand';
import type { GitHubRepository, RepoLink } from '#bridge';
import { toast, useUiStore } from '#ui/state';
import { github } from './github';

/**
 * Keyed by project id. A missing key means not looked up yet; null means no repository or a failed
 * lookup.
 */
const useLinks = create<Record<string, RepoLink | null>>(() => ({}));

/** Undefined until the project's link has been looked up. */
export function useRepoLink(projectId?: string | null): RepoLink | null | undefined {
  // A new revision asks again, and the stored link stays visible until the answer comes.
  const revision = useUiStore((ui) => ui.workspaceContextRevision);

  useEffect(() => {
    if (!projectId) return;
    let current = true;
    void github.getProjectRepo(projectId).then((answer) => {
      if (current) useLinks.setState({ [projectId]: answer.success ? answer.data : null });
    });
    return () => {
      current = false;
    };
  }, [projectId, revision]);

  // Without a project there is nothing to wait for, so the answer is null and not undefined.
  return useLinks((links) => (projectId ? links[projectId] : null));
}

/**
 * Stores the link only on success and hands the answer back, so the caller reports a failure.
 * unlinkRepo reports its own.
 */
export async function linkRepo(projectId: string, { owner, name }: GitHubRepository, localPath: string) {
  const answer = await github.assignRepoToProject(projectId, owner, name, localPath);
  if (answer.success) useLinks.setState({ [projectId]: answer.data });
  return answer;
}

export async function unlinkRepo(projectId: string): Promise<void> {
  const answer = await github.unlinkRepo(projectId);
  if (answer.success) useLinks.setState({ [projectId]: null });
  else toast.error(`Unlink failed: ${answer.error}`);
}
