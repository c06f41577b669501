export { processFiles, processOne } from './files/attachments';
export { requireInWorkspace } from './files/confinement';
export { registerFilesHandlers } from './files/handlers';
export { BRANCH_NAME_RE, isValidRefName } from './ref-names';
export { registerReviewHandlers } from './review/handlers';
export { shutdownReviewWatcher } from './review/watcher';
export { type GitRunResult, gitOutput, runGit } from './run-git';
