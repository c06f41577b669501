// Reviews that are posted at once, and the comments of a pull request's diff.

import {
  type CreateReviewInput,
  type InlineReviewComment,
  type PullRequestRef,
  type PullRequestReviewResult,
  REVIEW_EVENTS,
  type ReviewComment,
} from '#bridge';
import { trimmedText } from '#services/base';
import { githubRequest } from '../connection/request';
import { isId, pullRequestPath } from '../names';
import { readPages } from './paging';
import { parseReview, parseReviewComment, type RawReviewComment } from './wire';

/**
 * Trimming only decides whether there is text: the text itself is returned with its outer spaces.
 * A body of " " becomes undefined and is left out of the request.
 */
const unlessBlank = (text?: string) => (trimmedText(text) ? text : undefined);
/**
 * Keeps 0, but turns null, or a string that got past the types, into undefined.
 */
const ifNumber = (value?: number) => (typeof value === 'number' ? value : undefined);

/**
 * Replies stand in the same flat list as the comments that they answer. `inReplyToId` is what ties
 * them together.
 */
export async function getPullRequestReviewComments(ref: PullRequestRef): Promise<ReviewComment[]> {
  const path = `${pullRequestPath(ref)}/comments`;
  return (await readPages((query) => githubRequest<RawReviewComment[]>(path, { query }))).map(parseReviewComment);
}

export async function createPullRequestReview(input: CreateReviewInput): Promise<PullRequestReviewResult> {
  const path = `${pullRequestPath(input)}/reviews`;
  const event = input.event ?? 'COMMENT';
  // The type does not hold at run time for what comes over the bridge: a lower-case "approve" is
  // refused here, before a request goes out.
  if (!REVIEW_EVENTS.includes(event)) throw new Error(`Invalid review event: ${event}`);
  const comments = inlineComments(input.comments ?? []);
  // `JSON.stringify` leaves undefined members out, so a review without text, commit and comments
  // is sent as its `event` alone.
  const body = {
    event,
    body: unlessBlank(input.body),
    commit_id: unlessBlank(input.commitId),
    comments: comments.length > 0 ? comments : undefined,
  };
  return parseReview(await githubRequest(path, { body }));
}

/**
 * Entries without a string `path` and `body` are dropped without an error. The rest are rebuilt
 * member by member, so that no other member reaches the request.
 */
function inlineComments(given: InlineReviewComment[]): InlineReviewComment[] {
  return given
    .filter((comment) => typeof comment?.path === 'string' && typeof comment.body === 'string')
    .map(({ path, body, position, line, start_line, side, start_side }) => ({
      path,
      body,
      position: ifNumber(position),
      line: ifNumber(line),
      start_line: ifNumber(start_line),
      side: side || undefined,
      start_side: start_side || undefined,
    }));
}

export async function replyToReviewComment({
  commentId,
  body,
  ...ref
}: PullRequestRef & { commentId: number; body: string }): Promise<ReviewComment> {
  const path = pullRequestPath(ref);
  // The id becomes a part of the path, so it is checked before the address is put together.
  if (!isId(commentId)) throw new Error('Invalid comment id');
  if (!trimmedText(body)) throw new Error('reply body is required');
  return parseReviewComment(await githubRequest(`${path}/comments/${commentId}/replies`, { body: { body } }));
}
