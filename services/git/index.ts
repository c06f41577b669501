export { processFiles, processOne } from './files/attachments';
export { requireInWorkspace } from './files/confinement';
export { registerFilesHandlers } from './files/handlers';
export { registerGitHubHandlers } from './github/handlers';
export {
  createOAuthSession,
  type OAuthCallbackOutcome,
  type OAuthSession,
  validateOAuthCallback,
} from './oauth/session';
export { pullRequestTools } from './pull-requests/tools';
export { BRANCH_NAME_RE, isValidRefName } from './ref-names';
export { registerReviewHandlers } from './review/handlers';
export { DIFF } from './review/repository';
export { shutdownReviewWatcher } from './review/watcher';
export { type GitRunResult, gitOutput, runGit, streamGit } from './run-git';
export { registerWorktreeHandlers } from './worktrees/handlers';
