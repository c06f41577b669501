/*
 * Declares the interface's requests to GitHub: signing in, finding and cloning repositories,
 * linking one to a project, and working with pull requests, reviews and issues. Arguments mostly
 * travel as one object, put together from shared pieces such as `RepoRef` and `PullRequestRef`, so
 * a change to one of these reaches many requests. A single signal tells the interface that the
 * token was rejected.
 */
import { request, signal } from '../declare';
import type {
  BranchComparison,
  GitHubConnectionStatus,
  GitHubIssue,
  GitHubListQuery,
  GitHubLoginResult,
  GitHubMode,
  GitHubPaging,
  GitHubRepository,
  GitHubViewer,
  PushBranchInput,
  PushBranchResult,
  RepoLink,
  RepoRef,
} from '../records/github';
import type {
  ConversationPullRequest,
  CreatePullRequestInput,
  CreateReviewInput,
  GitHubPullRequest,
  PullRequestCheckStatus,
  PullRequestFile,
  PullRequestRef,
  PullRequestReviewResult,
  ReviewComment,
  ReviewThread,
} from '../records/pull-requests';

/**
 * Keys the link between a project and its repository when it is read, set or removed.
 */
type OfProject = { projectId: string };
/**
 * Required for binding and listing a task's pull requests, but optional in `createPullRequest`,
 * which can thus be called outside a task.
 */
type OfTask = { conversationId: string };
/**
 * Resolving and unresolving need the thread's id alone, without repository or pull request number.
 */
type OfThread = { threadId: string };

/**
 * `repositories()` sends an empty argument list, as `request` only cuts arguments off and fills in
 * nothing, so its handler must cope with a missing object. Requests of arity 0, such as `connect`,
 * can be handed straight to a button, because the click event is not sent. `pickCloneDir` and
 * `getProjectRepo` may answer null, and a caller must check for that before passing a folder to
 * `clone` or `resolveCloneTarget`. Callbacks of `onTokenRejected` get no argument, even if a
 * payload is delivered.
 */
export const github = {
  status: request<[], GitHubConnectionStatus>('github:status', 0),
  saveOAuthClient: request<[args: { clientId: string; clientSecret: string }], null>('github:saveOAuthClient', 1),
  hasOAuthClient: request<[], boolean>('github:hasOAuthClient', 0),
  hasBundledClient: request<[], boolean>('github:hasBundledClient', 0),
  setMode: request<[mode: GitHubMode], null>('github:setMode', 1),
  connect: request<[], GitHubLoginResult>('github:connect', 0),
  disconnect: request<[], null>('github:disconnect', 0),
  viewer: request<[], GitHubViewer>('github:viewer', 0),
  /** Without `page`, up to ten pages. */
  repositories: request<[args?: GitHubPaging], GitHubRepository[]>('github:repositories', 1),
  getRepository: request<[args: RepoRef], GitHubRepository>('github:getRepository', 1),
  pickCloneDir: request<[], string | null>('github:pickCloneDir', 0),
  clone: request<[args: RepoRef & { targetDir: string }], { localPath: string }>('github:clone', 1),
  resolveCloneTarget: request<[args: { baseDir: string; repoName: string }], { targetPath: string }>(
    'github:resolveCloneTarget',
    1,
  ),
  getProjectRepo: request<[args: OfProject], RepoLink | null>('github:getProjectRepo', 1),
  assignRepoToProject: request<[args: OfProject & RepoRef & { localPath?: string | null }], RepoLink>(
    'github:assignRepoToProject',
    1,
  ),
  unlinkRepo: request<[args: OfProject], null>('github:unlinkRepo', 1),
  compare: request<[args: RepoRef & { base: string; head: string }], BranchComparison>('github:compare', 1),
  createPullRequest: request<[args: CreatePullRequestInput & Partial<OfTask>], GitHubPullRequest>(
    'github:createPullRequest',
    1,
  ),
  pullRequests: request<[args: GitHubListQuery], GitHubPullRequest[]>('github:pullRequests', 1),
  getPullRequest: request<[args: PullRequestRef], GitHubPullRequest>('github:getPullRequest', 1),
  bindPullRequest: request<[args: OfTask & PullRequestRef], ConversationPullRequest>('github:bindPullRequest', 1),
  getPullRequestFiles: request<[args: PullRequestRef & GitHubPaging], PullRequestFile[]>(
    'github:getPullRequestFiles',
    1,
  ),
  listConversationPullRequests: request<[args: OfTask], ConversationPullRequest[]>(
    'github:listConversationPullRequests',
    1,
  ),
  listPullRequestReviewComments: request<[args: PullRequestRef], ReviewComment[]>(
    'github:listPullRequestReviewComments',
    1,
  ),
  listPullRequestReviewThreads: request<[args: PullRequestRef], ReviewThread[]>(
    'github:listPullRequestReviewThreads',
    1,
  ),
  createPullRequestReview: request<[args: CreateReviewInput], PullRequestReviewResult>(
    'github:createPullRequestReview',
    1,
  ),
  replyToReviewComment: request<[args: PullRequestRef & { commentId: number; body: string }], ReviewComment>(
    'github:replyToReviewComment',
    1,
  ),
  resolveReviewThread: request<[args: OfThread], { resolved: boolean }>('github:resolveReviewThread', 1),
  unresolveReviewThread: request<[args: OfThread], { resolved: boolean }>('github:unresolveReviewThread', 1),
  listIssues: request<[args: GitHubListQuery & { labels?: string }], GitHubIssue[]>('github:listIssues', 1),
  getPullRequestStatus: request<[args: PullRequestRef], PullRequestCheckStatus>('github:getPullRequestStatus', 1),
  pushBranch: request<[args: PushBranchInput], PushBranchResult>('github:pushBranch', 1),
  openInBrowser: request<[url: string], null>('github:openInBrowser', 1),
  onTokenRejected: signal('github:tokenRejected'),
};
