import type { GitHubUser, RepoRef } from './github';

export interface PullRequestRef extends RepoRef {
  number: number;
}

export interface PullRequestBranch {
  ref: string;
  sha: string | null;
  /** "owner:branch" */
  label: string | null;
}

export interface GitHubPullRequest {
  number: number;
  title: string;
  body: string | null;
  state: 'open' | 'closed';
  draft: boolean;
  merged: boolean;
  htmlUrl: string;
  user: GitHubUser;
  base: PullRequestBranch;
  head: PullRequestBranch;
  createdAt: string;
  updatedAt: string;
}

export interface CreatePullRequestInput extends RepoRef {
  title: string;
  body?: string;
  /** A branch, or "owner:branch" for one of a fork. */
  head: string;
  /** Sent in place of `head`. */
  headLabel?: string;
  base: string;
  draft?: boolean;
}

export interface PullRequestFile {
  sha: string;
  filename: string;
  previousFilename: string | null;
  status: string;
  additions: number;
  deletions: number;
  changes: number;
  /** Null for a binary or very large file. */
  patch: string | null;
}

export interface PullRequestCheck {
  context: string;
  state: string;
  description: string | null;
  targetUrl: string | null;
  source: 'commit-status' | 'check-run';
}

export interface PullRequestCheckStatus {
  /** Empty when the pull request has no head commit. */
  sha: string;
  overall: 'success' | 'failure' | 'pending' | 'neutral';
  checks: PullRequestCheck[];
}

export const REVIEW_EVENTS = ['COMMENT', 'APPROVE', 'REQUEST_CHANGES'] as const;
export type ReviewEvent = (typeof REVIEW_EVENTS)[number];
export type DiffSide = 'LEFT' | 'RIGHT';

export interface InlineReviewComment {
  path: string;
  body: string;
  position?: number;
  line?: number;
  start_line?: number;
  side?: DiffSide;
  start_side?: DiffSide;
}

export interface CreateReviewInput extends PullRequestRef {
  event?: ReviewEvent;
  body?: string;
  /** The commit that was reviewed. Without it, GitHub takes the newest. */
  commitId?: string;
  comments?: InlineReviewComment[];
}

export interface PullRequestReviewResult {
  id: number;
  state: string;
  htmlUrl: string;
  /** Absent while the review is pending. */
  submittedAt?: string;
}

export interface ReviewComment {
  id: number;
  reviewId: number | null;
  body: string;
  path: string;
  /** Null when the diff no longer holds the line. */
  line: number | null;
  startLine: number | null;
  side: DiffSide;
  position: number | null;
  inReplyToId: number | null;
  htmlUrl: string;
  user: GitHubUser;
  createdAt: string;
  updatedAt: string;
}

export interface ReviewThread {
  /** What resolving and unresolving take. */
  id: string;
  isResolved: boolean;
  isOutdated: boolean;
  path: string;
  /** `databaseId` is the `id` of a `ReviewComment`. */
  comments: { id: string; databaseId: number; body: string; author: { login: string } | null; createdAt: string }[];
}

/** A pull request that is bound to a task, with its commits as they were when it was last bound. */
export interface ConversationPullRequest {
  conversationId: string;
  prNumber: number;
  fullName: string;
  htmlUrl: string;
  title: string;
  createdAt: number;
  repoId: number | null;
  baseSha: string | null;
  headSha: string | null;
  updatedAt: number;
}

/** A patch that a model proposes for one head commit. Every status but "pending" is final. */
export interface PrPatchProposal {
  id: string;
  conversationId: string;
  fullName: string;
  prNumber: number;
  headSha: string;
  patch: string;
  rationale: string | null;
  status: 'pending' | 'accepted' | 'rejected' | 'conflict' | 'error';
  result: string | null;
  createdAt: number;
  updatedAt: number;
}
