// The interface's one path to GitHub. No call rejects and none reports: the caller words a failure itself.

import type {
  CreatePullRequestInput,
  CreateReviewInput,
  GitHubListQuery,
  GitHubMode,
  GitHubPaging,
  PullRequestRef,
  PushBranchInput,
} from '#bridge';
import { request } from '#ui/state';

/**
 * The state filter and the page size are all that a caller may choose here; owner and repository
 * are arguments of their own.
 */
type ListOptions = Pick<GitHubListQuery, 'state' | 'per_page'>;

/**
 * Looked up at each call and not at import, so this module can load before window.api exists.
 */
const api = () => window.api.github;

/**
 * Methods with several arguments pack them into the one object that the bridge takes. Callers get
 * an IpcResult and must test success before they read data or error.
 */
export const github = {
  // The account
  status: () => request(api().status()),
  hasOAuthClient: () => request(api().hasOAuthClient()),
  hasBundledClient: () => request(api().hasBundledClient()),
  saveOAuthClient: (clientId: string, clientSecret: string) =>
    request(api().saveOAuthClient({ clientId, clientSecret })),
  setMode: (mode: GitHubMode) => request(api().setMode(mode)),
  connect: () => request(api().connect()),
  disconnect: () => request(api().disconnect()),
  viewer: () => request(api().viewer()),
  openInBrowser: (url: string) => request(api().openInBrowser(url)),

  // Repositories
  repositories: (paging?: GitHubPaging) => request(api().repositories(paging)),
  getRepository: (owner: string, repo: string) => request(api().getRepository({ owner, repo })),
  // This picks the parent folder: the views' tests expect the clone in a subfolder named after the
  // repository.
  pickCloneDir: () => request(api().pickCloneDir()),
  clone: (owner: string, repo: string, targetDir: string) => request(api().clone({ owner, repo, targetDir })),
  resolveCloneTarget: (baseDir: string, repoName: string) => request(api().resolveCloneTarget({ baseDir, repoName })),
  // A success may carry no link. That means a project without a repository, not a failure.
  getProjectRepo: (projectId: string) => request(api().getProjectRepo({ projectId })),
  // Without localPath the project is linked to a repository that has no known folder on this
  // machine.
  assignRepoToProject: (projectId: string, owner: string, repo: string, localPath?: string | null) =>
    request(api().assignRepoToProject({ projectId, owner, repo, localPath })),
  unlinkRepo: (projectId: string) => request(api().unlinkRepo({ projectId })),
  // The base comes before the head. Both are strings, so a swap would compile and exchange ahead
  // with behind.
  compare: (owner: string, repo: string, base: string, head: string) =>
    request(api().compare({ owner, repo, base, head })),
  // Success alone does not mean that the branch arrived: the caller must also test data.pushed,
  // and may find a reason in data.authHint.
  pushBranch: (input: PushBranchInput) => request(api().pushBranch(input)),
  listIssues: (owner: string, repo: string, options?: ListOptions & { labels?: string }) =>
    request(api().listIssues({ owner, repo, ...options })),

  // Pull requests
  createPullRequest: (input: CreatePullRequestInput & { conversationId?: string }) =>
    request(api().createPullRequest(input)),
  pullRequests: (owner: string, repo: string, options?: ListOptions) =>
    request(api().pullRequests({ owner, repo, ...options })),
  getPullRequest: (owner: string, repo: string, number: number) =>
    request(api().getPullRequest({ owner, repo, number })),
  // Gives one page, by default the first 100 files. A caller that needs more has to ask for page 2
  // and onwards.
  getPullRequestFiles: (owner: string, repo: string, number: number, page = 1, perPage = 100) =>
    request(api().getPullRequestFiles({ owner, repo, number, page, perPage })),
  getPullRequestStatus: (owner: string, repo: string, number: number) =>
    request(api().getPullRequestStatus({ owner, repo, number })),
  bindPullRequest: (conversationId: string, owner: string, repo: string, number: number) =>
    request(api().bindPullRequest({ conversationId, owner, repo, number })),
  listConversationPullRequests: (conversationId: string) =>
    request(api().listConversationPullRequests({ conversationId })),

  // Reviews
  listPullRequestReviewComments: (owner: string, repo: string, number: number) =>
    request(api().listPullRequestReviewComments({ owner, repo, number })),
  createPullRequestReview: (input: CreateReviewInput) => request(api().createPullRequestReview(input)),
  replyToReviewComment: (input: PullRequestRef & { commentId: number; body: string }) =>
    request(api().replyToReviewComment(input)),
  // A thread has a string id of its own, so owner, repository and number are not needed, unlike in
  // a reply.
  resolveReviewThread: (threadId: string) => request(api().resolveReviewThread({ threadId })),
};
