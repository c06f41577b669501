// The connection to GitHub, and its repositories. Times that are texts are GitHub's own.

export const GITHUB_MODES = ['oauth', 'gh-cli', 'github_app', 'none'] as const;
/** Where the token comes from. */
export type GitHubMode = (typeof GITHUB_MODES)[number];

export interface GitHubConnectionStatus {
  connected: boolean;
  mode: GitHubMode;
  scopes: string[];
  login: string | null;
  /** A data address, since the page may load no remote image. Null when the picture could not be fetched. */
  avatarUrl: string | null;
  installationId: null;
  /** Why there is no connection. */
  reason?: string;
}

export interface GitHubViewer {
  login: string;
  name: string | null;
  /** A data address, as in the status. */
  avatarUrl: string | null;
  htmlUrl: string;
}

export interface GitHubLoginResult {
  login: string;
  scopes: string[];
}

export interface GitHubUser {
  login: string;
  /** A remote address, which the page cannot show. */
  avatarUrl: string | null;
}

export interface RepoRef {
  owner: string;
  repo: string;
}

export interface GitHubPaging {
  page?: number;
  perPage?: number;
}

export interface GitHubListQuery extends RepoRef {
  state?: 'open' | 'closed' | 'all';
  per_page?: number;
}

export interface GitHubRepository {
  id: number;
  fullName: string;
  owner: string;
  name: string;
  private: boolean;
  defaultBranch: string;
  htmlUrl: string;
  cloneUrl: string;
  sshUrl: string;
  description: string | null;
  /** The clone of a project that is linked to this repository. */
  localPath?: string;
}

/** The repository that a project works on. */
export interface RepoLink
  extends Pick<GitHubRepository, 'fullName' | 'owner' | 'name' | 'defaultBranch' | 'htmlUrl' | 'cloneUrl'> {
  projectId: string;
  repoId: number;
  localPath: string | null;
  linkedAt: number;
}

export interface BranchComparison {
  base: string;
  head: string;
  status: string;
  aheadBy: number;
  behindBy: number;
  commits: { sha: string; message: string; author: string | null }[];
  files: { filename: string; additions: number; deletions: number; status: string }[];
}

export interface GitHubIssue {
  number: number;
  title: string;
  state: 'open' | 'closed';
  body: string | null;
  htmlUrl: string;
  user: GitHubUser;
  labels: { name: string; color: string }[];
  createdAt: string;
  updatedAt: string;
}

export interface PushBranchInput extends RepoRef {
  cwd: string;
  branch: string;
  /** True when absent. */
  setUpstream?: boolean;
}

export interface PushBranchResult {
  pushed: boolean;
  stdout: string;
  /** There was no token, so git used the user's own credentials. */
  usedFallback: boolean;
  /** What to do about a failed push, when its cause is a known one. */
  authHint?: string;
}
