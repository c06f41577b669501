/** Without `cwd`, the active workspace. */
export interface ReviewFolder {
  cwd?: string;
}

/** The task's own folder goes before `cwd`. */
export interface TaskReviewFolder extends ReviewFolder {
  conversationId?: string;
}

export interface ReviewFile extends ReviewFolder {
  /** As the status names it. */
  path: string;
}

export interface GitFileStatus {
  /** From the top of the repository, without git's quoting. For a rename, the new path. */
  path: string;
  /** Git's letters: " " for unchanged, "?" for untracked. */
  indexStatus: string;
  workStatus: string;
  staged: boolean;
  unstaged: boolean;
}

export interface ReviewStatus {
  files: GitFileStatus[];
  /** "HEAD" when no branch is checked out. */
  branch: string | null;
  /** Commits that the upstream lacks; without an upstream, those that no remote branch has. */
  ahead: number;
  behind: number;
  /** The folder that was examined, to be sent with the other requests. */
  cwd: string;
}

export interface ReviewDiff {
  diff: string;
  /** Git does not know the file, and the diff was made up from its text. */
  untracked: boolean;
}

export interface BranchListEntry {
  name: string;
  current: boolean;
  upstream?: string;
}

export interface BranchRef {
  name: string;
}

/** Changed lines, staged or not. */
export interface DiffSummary {
  additions: number;
  deletions: number;
}

export interface CommitResult {
  stdout: string;
}
