export interface WorktreeEntry {
  /** As git prints it: with links resolved, and with forward slashes. */
  path: string;
  /** Null for a detached worktree. */
  branch: string | null;
  head: string | null;
}

export interface WorktreeCreateArgs {
  /** A folder of the repository. */
  cwd?: string;
  /** A relative path is placed beside `cwd`. */
  path: string;
  /** The new branch. */
  branch: string;
  baseRef?: string;
}

export interface WorktreeRemoveArgs {
  cwd?: string;
  path: string;
  force?: boolean;
}
