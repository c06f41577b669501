// Every pull-request tool starts here: the pull request must be bound to the task, in the same repository as then,
// and at the commit that the caller expects. Nothing is cached, and every list is cut to what a model can take in.

import type { PullRequestFile, PullRequestRef } from '#bridge';
import { listChecks } from '../github/api/checks';
import { pageNumber, pageSize } from '../github/api/paging';
import { FILE_PAGE_SIZE, getPullRequest, listPullRequestFiles } from '../github/api/pull-requests';
import { getRepository } from '../github/api/repositories';
import { listPullRequestReviewThreads } from '../github/api/threads';
import { assertBoundRepository, listPullRequestsForConversation } from '../github/bindings/pull-request-bindings';

export const PR_CONTEXT_LIMITS = {
  files: 100,
  checks: 100,
  threads: 100,
  commentsPerThread: 20,
  selectedDiffBytes: 24_000,
};

export class StalePullRequestError extends Error {
  override name = 'StalePullRequestError';
  constructor(expected: string, actual: string) {
    super(`Pull request head changed: expected ${expected}, found ${actual}`);
  }
}

export interface ContextRequest {
  conversationId: string;
  fullName: string;
  number: number;
  /** When it is absent or empty, the commit at which the pull request was bound. */
  expectedHeadSha?: string;
  signal?: AbortSignal;
}

export type PullRequestContext = Awaited<ReturnType<typeof loadPullRequestContext>>;

/** Files, checks and threads are read from the context by the tool that needs them. */
export async function loadPullRequestContext(request: ContextRequest) {
  const { conversationId, number, signal } = request;
  const binding = listPullRequestsForConversation(conversationId).find(
    ({ fullName, prNumber }) => prNumber === number && fullName.toLowerCase() === request.fullName.toLowerCase(),
  );
  if (!binding) throw new Error('Pull request is not bound to this conversation');
  const [, owner, repo] = /^([\w.-]+)\/([\w.-]+)$/.exec(binding.fullName) ?? [];
  if (!owner || !repo) throw new Error('Invalid bound repository identity');
  const ref: PullRequestRef = { owner, repo, number };

  const { id, fullName, htmlUrl } = await getRepository(ref, signal);
  assertBoundRepository(binding, { id, fullName });
  const pullRequest = await getPullRequest(ref, signal);
  const [expected, actual] = [request.expectedHeadSha || binding.headSha, pullRequest.head.sha ?? ''];
  if (expected && expected !== actual) throw new StalePullRequestError(expected, actual);
  return { ref, signal, binding, repository: { id, fullName, htmlUrl }, pullRequest };
}

export async function readFiles({ ref, signal }: PullRequestContext, wantedPage?: number, size = FILE_PAGE_SIZE) {
  const [page, perPage] = [pageNumber(wantedPage), pageSize(size)];
  const files = await listPullRequestFiles({ ...ref, page, perPage }, signal);
  return { files, page, nextPage: files.length === perPage ? page + 1 : null };
}

/** The patch of one file among the first that the pull request changes. */
export async function readDiff(context: PullRequestContext, path: string) {
  return selectDiff((await readFiles(context, 1, PR_CONTEXT_LIMITS.files)).files, path);
}

export function selectDiff(files: PullRequestFile[], path: string) {
  const file = files.find(({ filename }) => filename === path);
  const bytes = Buffer.from(file?.patch ?? '');
  const limit = PR_CONTEXT_LIMITS.selectedDiffBytes;
  return { path, patch: bytes.toString('utf8', 0, limit), found: file !== undefined, truncated: bytes.length > limit };
}

export async function readChecks({ ref, signal, pullRequest: { head } }: PullRequestContext) {
  const all = await listChecks(ref, head.sha, signal);
  const checks = all.slice(0, PR_CONTEXT_LIMITS.checks);
  return { sha: head.sha, checks, truncated: all.length > checks.length };
}

export async function readThreads({ ref, signal }: PullRequestContext) {
  const all = await listPullRequestReviewThreads(ref, signal);
  const threads = all.slice(0, PR_CONTEXT_LIMITS.threads).map((thread) => {
    const comments = thread.comments.slice(0, PR_CONTEXT_LIMITS.commentsPerThread);
    return { ...thread, comments, commentsTruncated: thread.comments.length > comments.length };
  });
  return { threads, truncated: all.length > threads.length };
}
