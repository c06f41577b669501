/*
 * Defines the tools that write a pull request review to GitHub, and one that records a finding
 * locally. The table gives each tool its names, its extra fields and its action, and a shared
 * factory adds the binding fields, the head commit, the risks and the approval rule. When a tool
 * is called, the wrapper checks the conversation and the commit id, loads the bound pull request
 * at that commit, and then passes context and arguments to the action.
 */
import { type Fields, REVIEW_EVENTS } from '#bridge';
import type { NativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import { requireCommitId } from '../github/names';
import { loadPullRequestContext, type PullRequestContext } from './context';
import { BINDING_SCHEMA, githubTool, NUMBER, STRING } from './github-tool';
import {
  addDraftReviewComment,
  createDetachedFinding,
  type PinnedArgs,
  replyToDraftReviewComment,
  startDraftReview,
  submitDraftReview,
} from './review-actions';

/**
 * `members` and `required` name just what a tool adds to the binding fields. The factory merges
 * the rest in, so a table entry need not repeat them.
 */
interface ReviewTool<Args> {
  name: string;
  title: string;
  description: string;
  members: Record<string, Fields>;
  required: string[];
  /** Nothing goes to GitHub, so nobody is asked. */
  local?: true;
  /**
   * May return a value or a promise, since the async wrapper returns it either way.
   */
  act(context: PullRequestContext, args: Args): unknown;
}

const headSha = { ...STRING, description: 'Exact bound PR head SHA.' };
const idempotencyKey = { ...STRING, description: 'Stable unique key for this exact external write.' };

function reviewTool<Args extends PinnedArgs>({
  members,
  required,
  local,
  act,
  ...naming
}: ReviewTool<Args>): NativeTool {
  // `members` is spread last, so an entry that reused the name of a binding field would replace
  // its schema.
  const inputSchema = objectSchema({ ...BINDING_SCHEMA, headSha, ...members }, [
    'fullName',
    'number',
    'headSha',
    ...required,
  ]);
  // A local tool such as `pr_finding_create` gets the risk "write" and no approval. Without
  // `local`, as in `pr_review_start`, the risks are "write" and "network", and approval is
  // required.
  return githubTool<Args>(
    { ...naming, inputSchema, risks: local ? ['write'] : ['write', 'network'], requiresApproval: !local },
    async (args, { conversationId, signal }) => {
      if (!conversationId) throw new Error('PR review tools require an active conversation');
      // A malformed commit id fails here, before the context is loaded or the action runs.
      requireCommitId(args.headSha);
      // `expectedHeadSha` follows the spread, so the commit named in the call wins over a field of
      // that name in `args`.
      return act(
        await loadPullRequestContext({ ...args, expectedHeadSha: args.headSha, conversationId, signal }),
        args,
      );
    },
  );
}

export const reviewTools = [
  reviewTool({
    name: 'pr_review_start',
    title: 'Start pending PR review',
    description: 'Create a pending GitHub review pinned to the exact bound head SHA.',
    members: { body: STRING, idempotencyKey },
    required: ['idempotencyKey'],
    act: startDraftReview,
  }),
  reviewTool({
    name: 'pr_review_comment',
    title: 'Add pending review comment',
    description: 'Add one exact path/line annotation to a pending review after current-diff validation.',
    members: {
      reviewId: NUMBER,
      path: STRING,
      line: NUMBER,
      startLine: NUMBER,
      side: { ...STRING, enum: ['LEFT', 'RIGHT'] },
      body: STRING,
      idempotencyKey,
    },
    required: ['reviewId', 'path', 'line', 'side', 'body', 'idempotencyKey'],
    act: addDraftReviewComment,
  }),
  reviewTool({
    name: 'pr_review_reply',
    title: 'Reply to PR review comment',
    description: 'Reply to an existing review comment on the exact bound PR head.',
    members: { commentId: NUMBER, body: STRING, idempotencyKey },
    required: ['commentId', 'body', 'idempotencyKey'],
    act: replyToDraftReviewComment,
  }),
  reviewTool({
    name: 'pr_review_submit',
    title: 'Submit pending PR review',
    description: 'Submit one pending review as comment, approval, or request-changes on the exact bound head.',
    members: { reviewId: NUMBER, event: { ...STRING, enum: REVIEW_EVENTS }, body: STRING, idempotencyKey },
    required: ['reviewId', 'event', 'idempotencyKey'],
    act: submitDraftReview,
  }),
  reviewTool({
    name: 'pr_finding_create',
    title: 'Record detached PR finding',
    description: 'Record a local detached review finding without posting anything to GitHub.',
    members: { path: STRING, line: NUMBER, body: STRING },
    required: ['body'],
    local: true,
    act: createDetachedFinding,
  }),
];
