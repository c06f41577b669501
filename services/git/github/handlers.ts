/*
 * Connects the bridge's GitHub calls to the functions that answer them, from sign-in through
 * repositories and pull requests to cloning and pushing. Many calls go straight to a function of
 * another module, while small wrappers reshape or check the arguments where that function wants
 * something else. The functions below the registration join GitHub's answers with local records,
 * so a project gets its repository and a conversation gets its pull requests. They check local
 * input first and write a link only after GitHub has answered.
 */
import { type CreatePullRequestInput, github, type PullRequestRef, type RepoRef } from '#bridge';
import { desktop } from '#platform';
import { asString, errorMessage, handle } from '#services/base';
import { getProject } from '#services/conversations';
import { githubWeb } from './addresses';
import { getPullRequestStatus } from './api/checks';
import { createPullRequest, getPullRequest, listPullRequestFiles, listPullRequests } from './api/pull-requests';
import { compareBranchToBase, getRepository, listAccessibleRepositories, listIssues } from './api/repositories';
import { createPullRequestReview, getPullRequestReviewComments, replyToReviewComment } from './api/reviews';
import { listPullRequestReviewThreads, resolveReviewThread, unresolveReviewThread } from './api/threads';
import { linkPullRequestToConversation, listPullRequestsForConversation } from './bindings/pull-request-bindings';
import {
  enrichRepoWithLocalPath,
  getRepoLinkForProject,
  unlinkRepoFromProject,
  upsertRepoLink,
} from './bindings/repo-links';
import { getConnectionStatus, getViewer } from './connection/status';
import { disconnect, writeMode } from './connection/token';
import { hasOAuthClient, saveOAuthClient, startOAuthLogin } from './sign-in/sign-in';
import { cloneRepository, resolveCloneTarget } from './transport/clone';
import { pushBranch } from './transport/push';

const CLONE_PICKER = { title: 'Choose where to clone the GitHub repository', create: true };

export function registerGitHubHandlers(): void {
  handle(github.saveOAuthClient, saveOAuthClient);
  handle(github.hasOAuthClient, hasOAuthClient);
  // The answer is fixed, because sign-in reads its client solely from what saveOAuthClient has
  // stored.
  handle(github.hasBundledClient, () => false);
  handle(github.setMode, writeMode);
  handle(github.status, getConnectionStatus);
  handle(github.connect, startOAuthLogin);
  handle(github.disconnect, disconnect);
  handle(github.viewer, getViewer);

  // The default covers a call without arguments. Since map also passes the index, a second
  // parameter on enrichRepoWithLocalPath would receive 0, 1, 2 and so on.
  handle(github.repositories, async (args = {}) =>
    (await listAccessibleRepositories(args)).map(enrichRepoWithLocalPath),
  );
  handle(github.getRepository, async (args) => enrichRepoWithLocalPath(await getRepository(args)));
  handle(github.pickCloneDir, () => desktop().dialogs.openFolder(CLONE_PICKER));
  handle(github.clone, cloneRepository);
  // The optional chaining lets a call without arguments reach resolveCloneTarget, which then
  // throws "baseDir required" and not a bare TypeError. This only computes a path; the clone
  // itself is a separate call.
  handle(github.resolveCloneTarget, (args) => ({ targetPath: resolveCloneTarget(args?.baseDir, args?.repoName) }));
  handle(github.getProjectRepo, (args) => getRepoLinkForProject(required(args, 'projectId')));
  handle(github.assignRepoToProject, assignRepoToProject);
  handle(github.unlinkRepo, (args) => unlinkRepoFromProject(required(args, 'projectId')));

  handle(github.compare, compareBranchToBase);
  handle(github.createPullRequest, createBoundPullRequest);
  handle(github.pullRequests, listPullRequests);
  handle(github.getPullRequest, (args) => getPullRequest(args));
  handle(github.listConversationPullRequests, (args) =>
    listPullRequestsForConversation(required(args, 'conversationId')),
  );
  handle(github.bindPullRequest, bindPullRequest);
  handle(github.getPullRequestFiles, (args) => listPullRequestFiles(args));
  handle(github.listPullRequestReviewComments, getPullRequestReviewComments);
  handle(github.listPullRequestReviewThreads, (args) => listPullRequestReviewThreads(args));
  handle(github.createPullRequestReview, createPullRequestReview);
  handle(github.replyToReviewComment, replyToReviewComment);
  handle(github.resolveReviewThread, (args) => resolveReviewThread(args?.threadId));
  handle(github.unresolveReviewThread, (args) => unresolveReviewThread(args?.threadId));
  handle(github.listIssues, listIssues);
  handle(github.getPullRequestStatus, getPullRequestStatus);
  handle(github.pushBranch, pushBranch);
  handle(github.openInBrowser, openInBrowser);
}

/**
 * Returns the argument as it was given, not the result of asString, which serves only as the test.
 * Missing args fail in the same way as a missing field, for example with "projectId required".
 */
function required<Name extends string>(args: Record<Name, string>, name: Name): string {
  if (!asString(args?.[name])) throw new Error(`${name} required`);
  return args[name];
}

async function assignRepoToProject(args: RepoRef & { projectId: string; localPath?: string | null }) {
  // The project is looked up before GitHub is asked, so an unknown id fails without a request.
  const project = getProject(required(args, 'projectId'));
  if (!project) throw new Error(`Project ${args.projectId} not found`);
  // With `||`, an empty localPath falls back to the project's own path just as null or undefined
  // does.
  return upsertRepoLink(project.id, await getRepository(args), args.localPath || project.path);
}

/**
 * conversationId is split off so that createPullRequest receives only the fields meant for it.
 */
async function createBoundPullRequest({
  conversationId,
  ...input
}: CreatePullRequestInput & { conversationId?: string }) {
  const pullRequest = await createPullRequest(input);
  // The repository is not fetched here, so its id stays null and the link rests on the full name,
  // such as "octo/app".
  const repository = { fullName: `${input.owner}/${input.repo}`, id: null };
  try {
    if (conversationId) linkPullRequestToConversation(conversationId, repository, pullRequest);
  } catch (error) {
    // The pull request exists, and a failed answer would have the user create it again.
    console.warn('[github] failed to link PR to conversation:', errorMessage(error));
  }
  return pullRequest;
}

/**
 * Links a pull request that already exists. Unlike in createBoundPullRequest, the link is the
 * whole purpose here, so a failure reaches the caller.
 */
async function bindPullRequest(args: PullRequestRef & { conversationId: string }) {
  const conversationId = required(args, 'conversationId');
  // The two requests do not depend on each other and run side by side. If either fails, nothing is
  // linked.
  const [repository, pullRequest] = await Promise.all([getRepository(args), getPullRequest(args)]);
  return linkPullRequestToConversation(conversationId, repository, pullRequest);
}

async function openInBrowser(address: string): Promise<void> {
  if (typeof address !== 'string') throw new Error('url required');
  const { protocol, host, href } = new URL(address);
  if (`${protocol}//${host}` !== githubWeb()) throw new Error(`Only ${githubWeb()} addresses are allowed`);
  await desktop().opener.url(href);
}
