// Only GraphQL knows review threads, and whether they are resolved.

import type { PullRequestRef, ReviewThread } from '#bridge';
import { asString } from '#services/base';
import { graphqlRequest } from '../connection/request';
import { requirePullRequest } from '../names';
import { MAX_PAGES } from './paging';

/**
 * A page holds up to 100 threads, each with its first 100 comments. Only the threads are paged:
 * `$after` is null for the first page and then the cursor where the last one ended.
 */
const THREADS = `query Threads($owner: String!, $repo: String!, $number: Int!, $after: String) {
  repository(owner: $owner, name: $repo) {
    pullRequest(number: $number) {
      reviewThreads(first: 100, after: $after) {
        pageInfo { hasNextPage endCursor }
        nodes {
          id isResolved isOutdated path
          comments(first: 100) { nodes { id databaseId body author { login } createdAt } }
        }
      }
    }
  }
}`;

/**
 * A thread as GraphQL gives it, with its comments still wrapped in `nodes`.
 */
interface ThreadPage {
  pageInfo: { hasNextPage: boolean; endCursor: string | null };
  nodes: (Omit<ReviewThread, 'comments'> & { comments: { nodes: ReviewThread['comments'] } })[];
}

/**
 * Any level may be null or absent, and the reader takes such a gap as a page without threads.
 */
type ThreadsAnswer = { repository?: { pullRequest?: { reviewThreads?: ThreadPage } | null } | null };

export async function listPullRequestReviewThreads(ref: PullRequestRef, signal?: AbortSignal): Promise<ReviewThread[]> {
  requirePullRequest(ref);
  const { owner, repo, number } = ref;
  const threads: ReviewThread[] = [];
  let after: string | null = null;
  // The bound ends the loop even if GitHub went on reporting a next page; threads beyond it are
  // left out without an error. With 121 threads the loop runs twice, for 100 and for 21.
  for (let pages = 0; pages < MAX_PAGES; pages++) {
    const answer: ThreadsAnswer = await graphqlRequest(THREADS, { owner, repo, number, after }, signal);
    const page = answer.repository?.pullRequest?.reviewThreads;
    for (const thread of page?.nodes ?? []) threads.push({ ...thread, comments: thread.comments.nodes });
    if (!page?.pageInfo.hasNextPage) break;
    after = page.pageInfo.endCursor;
  }
  return threads;
}

export const resolveReviewThread = (threadId: string) => changeThread('Resolve', threadId);
export const unresolveReviewThread = (threadId: string) => changeThread('Unresolve', threadId);

async function changeThread(operation: 'Resolve' | 'Unresolve', id: string): Promise<{ resolved: boolean }> {
  if (!asString(id)) throw new Error('threadId is required');
  // The field's name is also the key under which the answer stands, so both come from this one
  // string: "Resolve" gives `resolveReviewThread`.
  const field = `${operation.toLowerCase()}ReviewThread`;
  const mutation = `mutation ${operation}($id: ID!) { ${field}(input: { threadId: $id }) { thread { isResolved } } }`;
  const answer = await graphqlRequest<Record<string, { thread?: { isResolved: boolean } } | null>>(mutation, { id });
  // This is the state that GitHub reports after the change, not the one that was asked for. An
  // answer without a thread counts as unresolved.
  return { resolved: answer[field]?.thread?.isResolved ?? false };
}
