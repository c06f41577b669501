// GitHub's records as they arrive, and ours that are made of them.

import type {
  DiffSide,
  GitHubIssue,
  GitHubPullRequest,
  GitHubRepository,
  GitHubUser,
  PullRequestBranch,
  PullRequestFile,
  PullRequestReviewResult,
  ReviewComment,
} from '#bridge';
import { isRecord } from '#services/base';

/** Null for an account that was deleted. */
export type RawUser = { login?: string; avatar_url?: string } | null;

/** What pull requests, issues and comments have in common. */
interface RawPost {
  html_url: string;
  user: RawUser;
  created_at: string;
  updated_at: string;
}

/**
 * The parsers of pull requests, issues and review comments spread this result into theirs. A
 * deleted account still gives a `user` object, with an empty login and a null picture, so readers
 * need no check for a missing user.
 */
function parsePost({ html_url, user, created_at, updated_at }: RawPost) {
  const author: GitHubUser = { login: user?.login ?? '', avatarUrl: user?.avatar_url ?? null };
  return { htmlUrl: html_url, user: author, createdAt: created_at, updatedAt: updated_at };
}

interface RawRepository extends Pick<GitHubRepository, 'id' | 'name' | 'private' | 'description'> {
  full_name: string;
  owner?: RawUser;
  default_branch?: string;
  html_url: string;
  clone_url: string;
  ssh_url: string;
}

/**
 * Only `full_name` is checked, the one member that the parser takes apart. The others are copied
 * as they come.
 */
const isRepository = (entry: unknown): entry is RawRepository => isRecord(entry) && typeof entry.full_name === 'string';

/** Leaves out what is no repository. */
export function parseRepoList(entries: unknown[]): GitHubRepository[] {
  // Gaps are filled here: without an owner record the owner is the part of the name before the
  // slash, "octo" for "octo/app", and a missing or empty default branch becomes "main".
  return entries.filter(isRepository).map((raw) => ({
    id: raw.id,
    fullName: raw.full_name,
    owner: raw.owner?.login ?? raw.full_name.split('/')[0] ?? '',
    name: raw.name,
    private: Boolean(raw.private),
    defaultBranch: raw.default_branch || 'main',
    htmlUrl: raw.html_url,
    cloneUrl: raw.clone_url,
    sshUrl: raw.ssh_url,
    description: raw.description ?? null,
  }));
}

export interface RawPullRequest
  extends RawPost,
    Pick<GitHubPullRequest, 'number' | 'title' | 'body' | 'state' | 'base' | 'head'> {
  draft?: boolean;
  /** A list has only `merged_at`. */
  merged?: boolean;
  /**
   * Null as long as the pull request is not merged.
   */
  merged_at?: string | null;
}

export function parsePullRequest(raw: RawPullRequest): GitHubPullRequest {
  const { number, title, body, state } = raw;
  // Picks three members out of GitHub's much larger branch record. A missing `sha` becomes null,
  // which a binding's upsert takes as "keep the stored commit".
  const branch = ({ ref, sha = null, label = null }: PullRequestBranch) => ({ ref, sha, label });
  // Either sign of a merge is enough: a record from a list, with no `merged` but a time in
  // `merged_at`, still gives true.
  const flags = { draft: Boolean(raw.draft), merged: Boolean(raw.merged || raw.merged_at) };
  return { number, title, body, state, ...flags, base: branch(raw.base), head: branch(raw.head), ...parsePost(raw) };
}

export interface RawFile extends Omit<PullRequestFile, 'previousFilename' | 'patch'> {
  previous_filename?: string;
  patch?: string;
}

/**
 * GitHub sends `previous_filename` only for a renamed file, and no `patch` for a binary or very
 * large one. Both gaps become null, so that the members are present in each result.
 */
export function parseFile(raw: RawFile): PullRequestFile {
  const { sha, filename, previous_filename = null, status, additions, deletions, changes, patch = null } = raw;
  return { sha, filename, previousFilename: previous_filename, status, additions, deletions, changes, patch };
}

export interface RawReview {
  id: number;
  /** The review's id in GraphQL. */
  node_id: string;
  state: string;
  commit_id: string;
  html_url: string;
  /**
   * Absent while a review is pending, and then `submittedAt` is undefined too.
   */
  submitted_at?: string;
}

export function parseReview({ id, state, html_url, submitted_at }: RawReview): PullRequestReviewResult {
  return { id, state, htmlUrl: html_url, submittedAt: submitted_at };
}

export interface RawReviewComment extends RawPost, Pick<ReviewComment, 'id' | 'body' | 'path' | 'line' | 'position'> {
  pull_request_review_id: number | null;
  start_line: number | null;
  side: DiffSide;
  in_reply_to_id?: number;
}

export function parseReviewComment(raw: RawReviewComment): ReviewComment {
  const { id, pull_request_review_id: reviewId, body, path, line, start_line: startLine, side, position } = raw;
  // Absent on a comment that opens a discussion. Null marks it as the start of one, while a reply
  // names the comment that it answers.
  const inReplyToId = raw.in_reply_to_id ?? null;
  return { id, reviewId, body, path, line, startLine, side, position, inReplyToId, ...parsePost(raw) };
}

export interface RawIssue extends RawPost, Pick<GitHubIssue, 'number' | 'title' | 'state' | 'body'> {
  labels?: GitHubIssue['labels'];
  /** To GitHub a pull request is an issue too. */
  pull_request?: unknown;
}

export function parseIssue(raw: RawIssue): GitHubIssue {
  const { number, title, state, body, labels = [] } = raw;
  // Labels are cut down to name and color, and a record without labels gives an empty list.
  return { number, title, state, body, labels: labels.map(({ name, color }) => ({ name, color })), ...parsePost(raw) };
}
