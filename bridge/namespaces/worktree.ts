/*
 * Ties each worktree request's name to the types of its argument and answer.
 */
import { request } from '../declare';
import type { WorktreeCreateArgs, WorktreeEntry, WorktreeRemoveArgs } from '../records/worktrees';

/**
 * `remove` is typed to answer only `true`, so its value carries no failure.
 */
export const worktree = {
  list: request<[args: { cwd?: string }], WorktreeEntry[]>('worktree:list', 1),
  create: request<[args: WorktreeCreateArgs], { path: string; branch: string }>('worktree:create', 1),
  remove: request<[args: WorktreeRemoveArgs], true>('worktree:remove', 1),
};
