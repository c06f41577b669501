// What the review tools do, once the pull request is known to stand at the commit that the model has read.

import { randomUUID } from 'node:crypto';
import type { DiffSide } from '#bridge';
import { getDb } from '#services/db';
import {
  addPendingReviewComment,
  createPendingPullRequestReview,
  findPendingReview,
  isPendingReviewRefusal,
  type PendingComment,
  type ReviewVerdict,
  submitPendingPullRequestReview,
} from '../github/api/pending-reviews';
import { replyToReviewComment } from '../github/api/reviews';
import { type PullRequestContext, readDiff } from './context';
import { runIdempotentReviewAction } from './receipts';

export interface PinnedArgs {
  fullName: string;
  number: number;
  headSha: string;
}

type WriteArgs = PinnedArgs & { idempotencyKey: string };

/**
 * Groups 1 and 2 are the old side's start and count, 3 and 4 the new side's. A count is missing
 * when it is 1.
 */
const HUNK_HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;

/** `aim` says what in the pull request is written to. */
function once({ idempotencyKey, fullName, number }: WriteArgs, aim: string, write: () => Promise<unknown>) {
  // The target becomes, say, `o/r#7:src/a.ts:12:RIGHT`. A key that is finished for one target is
  // refused for another instead of replaying a result that does not belong to it.
  return runIdempotentReviewAction(idempotencyKey, `${fullName}#${number}${aim}`, write);
}

/** When the user has a pending review of this commit already, it goes on with that one. */
export function startDraftReview({ ref }: PullRequestContext, args: WriteArgs & { body?: string }) {
  // With the commit in the target, a key used for a draft at one head cannot replay that draft at
  // a later one.
  return once(args, `@${args.headSha}`, () =>
    createPendingPullRequestReview(ref, args.headSha, args.body).catch(async (error) => {
      // The lookup runs only after a refusal due to a pending review. Any other error leaves
      // `pending` false and is thrown on unchanged.
      const pending = isPendingReviewRefusal(error) && (await findPendingReview(ref));
      if (!pending) throw error;
      // Returned as the result of the write, so the receipt stores this review and a repeated call
      // gets it again.
      if (pending.commitId === args.headSha) return pending.review;
      throw new Error(
        `Review ${pending.review.id} is still pending for commit ${pending.commitId}. Submit it, or discard it on GitHub, first.`,
      );
    }),
  );
}

export async function addDraftReviewComment(context: PullRequestContext, args: WriteArgs & PendingComment) {
  const { path, line, side } = args;
  // A file that is not found has an empty patch, and a long patch is cut, so a hunk whose header
  // lies past the cut is refused below as well.
  const { patch } = await readDiff(context, path);
  // Checked before the key is claimed, so a wrong line does not use up the key.
  if (!diffContainsLine(patch, line, side))
    throw new Error('review line is not present in the current pull request diff');
  return once(args, `:${path}:${line}:${side}`, () => addPendingReviewComment(context.ref, args));
}

export function replyToDraftReviewComment(
  { ref }: PullRequestContext,
  args: WriteArgs & { commentId: number; body: string },
) {
  const { commentId, body } = args;
  return once(args, `:reply:${commentId}`, () =>
    replyToReviewComment({ ...ref, commentId, body }).catch((error) => {
      // Replaces GitHub's refusal with the step that the model has to take next.
      throw isPendingReviewRefusal(error) ? new Error('Submit the pending review first.') : error;
    }),
  );
}

export function submitDraftReview({ ref }: PullRequestContext, args: WriteArgs & ReviewVerdict) {
  return once(args, `:review:${args.reviewId}`, () => submitPendingPullRequestReview(ref, args));
}

/**
 * Stores a finding in the local database and sends nothing to GitHub. It takes no idempotency key,
 * so each repeated call adds another row.
 */
export function createDetachedFinding(
  { binding: { conversationId } }: PullRequestContext,
  {
    fullName,
    number: prNumber,
    headSha,
    path,
    line,
    body,
  }: PinnedArgs & { path?: string; line?: number; body: string },
) {
  if (!body.trim()) throw new Error('finding body is required');
  // Path and line are optional and are not compared with the diff; a missing one is stored as
  // null.
  const place = { conversationId, fullName, prNumber, headSha, path: path ?? null, line: line ?? null };
  const finding = { id: randomUUID(), ...place, body, status: 'detached', createdAt: Date.now() };
  getDb()
    .prepare(
      `INSERT INTO pr_review_findings
         (id, conversation_id, full_name, pr_number, head_sha, path, line, body, status, created_at)
       VALUES (@id, @conversationId, @fullName, @prNumber, @headSha, @path, @line, @body, @status, @createdAt)`,
    )
    .run(finding);
  return finding;
}

/** Any line within a hunk counts, changed or not. */
function diffContainsLine(patch: string, line: number, side: DiffSide): boolean {
  if (!Number.isInteger(line) || line < 1) return false;
  return patch.split('\n').some((text) => {
    // Lines of file content start with a space, plus or minus in a patch, so text in the file that
    // looks like a header does not match.
    const header = HUNK_HEADER.exec(text);
    if (!header) return false;
    const [start, count = '1'] = header.slice(side === 'LEFT' ? 1 : 3);
    return line >= Number(start) && line < Number(start) + Number(count);
  });
}
