// A review that is put together step by step. Only its author sees it until it is submitted, and GitHub allows a
// user one of them for each pull request.

import {
  type DiffSide,
  type PullRequestRef,
  type PullRequestReviewResult,
  REVIEW_EVENTS,
  type ReviewComment,
  type ReviewEvent,
} from '#bridge';
import { trimmedText } from '#services/base';
import { GitHubApiError, githubRequest, graphqlRequest } from '../connection/request';
import { isId, pullRequestPath, requireCommitId } from '../names';
import { readPages } from './paging';
import { parseReview, type RawReview } from './wire';

const INVALID_TARGET = 'Invalid review target';

/**
 * The aliases rename GitHub's fields to those of `ReviewComment`, so the node can be used without
 * a parser. A new thread holds just the one comment, hence `first: 1`.
 */
const ADD_THREAD = `mutation AddThread($input: AddPullRequestReviewThreadInput!) {
  addPullRequestReviewThread(input: $input) {
    thread { comments(first: 1) { nodes { id: databaseId body htmlUrl: url user: author { login avatarUrl } createdAt updatedAt } } }
  }
}`;

type AddedComment = Pick<ReviewComment, 'id' | 'body' | 'htmlUrl' | 'user' | 'createdAt' | 'updatedAt'>;
/**
 * Each level may be null, as GraphQL can answer without a thread.
 */
type AddedThread = { addPullRequestReviewThread?: { thread?: { comments: { nodes: AddedComment[] } } | null } | null };

export interface PendingComment {
  reviewId: number;
  path: string;
  body: string;
  line: number;
  side: DiffSide;
  startLine?: number;
}

export interface ReviewVerdict {
  reviewId: number;
  event: ReviewEvent;
  body?: string;
}

/** Whether GitHub refused because the user has a pending review already. */
export function isPendingReviewRefusal(error: unknown): boolean {
  // GitHub uses status 422 for other invalid input too, so the text of the answer has to decide.
  return error instanceof GitHubApiError && error.status === 422 && /one pending review/i.test(error.responseBody);
}

export async function createPendingPullRequestReview(
  ref: PullRequestRef,
  commitId: string,
  text?: string,
): Promise<PullRequestReviewResult> {
  const path = `${pullRequestPath(ref)}/reviews`;
  requireCommitId(commitId);
  // No `event` is sent, and that is what keeps the review pending. Blank text is left undefined
  // instead of being sent as an empty body.
  return parseReview(
    await githubRequest(path, { body: { commit_id: commitId, body: trimmedText(text) || undefined } }),
  );
}

/**
 * Gives undefined when no pending review is found. `readPages` ends after 10 pages of 100, so the
 * search covers the first 1000 reviews. The commit id is returned beside the review because a
 * pending review belongs to one commit.
 */
export async function findPendingReview(ref: PullRequestRef) {
  const reviews = await readPages((query) => githubRequest<RawReview[]>(`${pullRequestPath(ref)}/reviews`, { query }));
  const pending = reviews.find(({ state }) => state === 'PENDING');
  return pending && { review: parseReview(pending), commitId: pending.commit_id };
}

/** Only GraphQL can do this, and it knows the review by another id. */
export async function addPendingReviewComment(ref: PullRequestRef, comment: PendingComment): Promise<ReviewComment> {
  const { reviewId, path, line, side } = comment;
  // Building the address also checks the ids, so wrong input fails before a request is made.
  const address = reviewPath(ref, reviewId);
  if (!isId(line)) throw new Error(INVALID_TARGET);
  const body = trimmedText(comment.body);
  if (!path || !body) throw new Error('path and comment body are required');

  // The REST answer translates the numeric review id into the `node_id` that the mutation takes.
  const { node_id } = await githubRequest<RawReview>(address);
  const startLine = comment.startLine || null;
  const input = {
    pullRequestReviewId: node_id,
    path,
    body,
    line,
    side,
    ...(startLine && { startLine, startSide: side }),
  };
  const answer = await graphqlRequest<AddedThread>(ADD_THREAD, { input });
  const added = answer.addPullRequestReviewThread?.thread?.comments.nodes[0];
  // An answer without a thread must not pass for success.
  if (!added) throw new Error('GitHub did not add the comment to the review');
  // The mutation does not ask for the place of the comment, so it is filled in from the request. A
  // comment that opens a thread replies to none.
  return { ...added, reviewId, path, line, startLine, side, position: null, inReplyToId: null };
}

/**
 * Ends the pending state with the chosen verdict. The event is checked against the known list
 * before the request goes out.
 */
export async function submitPendingPullRequestReview(
  ref: PullRequestRef,
  { reviewId, event, body }: ReviewVerdict,
): Promise<PullRequestReviewResult> {
  const path = `${reviewPath(ref, reviewId)}/events`;
  if (!REVIEW_EVENTS.includes(event)) throw new Error('Invalid review event');
  return parseReview(await githubRequest(path, { body: { event, body: trimmedText(body) || undefined } }));
}

/**
 * Every wrong part of the target, in the pull request or the review id, gives the same error.
 */
function reviewPath(ref: PullRequestRef, reviewId: number): string {
  const path = pullRequestPath(ref, INVALID_TARGET);
  if (!isId(reviewId)) throw new Error(INVALID_TARGET);
  return `${path}/reviews/${reviewId}`;
}
