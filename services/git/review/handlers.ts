/*
 * Connects the review requests to the git functions that answer them, after working out which
 * folder each request means. Status and summary can name a conversation, whose workspace then
 * decides. The other requests go by `cwd`, or by the active workspace if there is none. A status
 * request also sets up the watcher for its folder.
 */
import { type ReviewFolder, type ReviewStatus, review, type TaskReviewFolder } from '#bridge';
import { asString, handle } from '#services/base';
import { getTaskWorkspace } from '#services/conversations';
import { getActiveWorkspace } from '#services/settings';
import { checkout, createBranch, listBranches } from './branches';
import { commit, discard, pushCurrentBranch, stage, unstage } from './changes';
import { readDiff } from './diff';
import { readStatus, readSummary } from './status';
import { ensureWatcher } from './watcher';

export function registerReviewHandlers(): void {
  handle(review.status, (args) => watchedStatus(reviewDirectory(args)));
  // A request may come without arguments, which gives the unstaged diff of the whole active
  // repository.
  handle(review.diff, (args) => readDiff(folderOf(args), args?.path, args?.staged));
  handle(review.stage, (args) => stage(folderOf(args), args.path));
  handle(review.unstage, (args) => unstage(folderOf(args), args.path));
  handle(review.discard, (args) => discard(folderOf(args), args.path));
  handle(review.branches, async (args) => ({ branches: await listBranches(folderOf(args)) }));
  handle(review.checkout, (args) => checkout(folderOf(args), args.name));
  handle(review.createBranch, (args) => createBranch(folderOf(args), args.name));
  handle(review.summary, (args) => readSummary(reviewDirectory(args)));
  handle(review.commit, (args) => commit(folderOf(args), args.message, args.stageAll));
  handle(review.push, (args) => pushCurrentBranch(folderOf(args)));
}

function watchedStatus(cwd: string): Promise<ReviewStatus> {
  ensureWatcher(cwd);
  return readStatus(cwd);
}

/**
 * The conversation outranks `cwd`: if a request has both, `cwd` is ignored.
 */
function reviewDirectory(args?: TaskReviewFolder): string {
  return args?.conversationId ? getTaskWorkspace(args.conversationId) : folderOf(args);
}

function folderOf(args?: ReviewFolder): string {
  return asString(args?.cwd) ?? getActiveWorkspace();
}
