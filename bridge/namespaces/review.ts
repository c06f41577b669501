/*
 * Offers the source control steps of a review: status and diff, staging, branches, commit and
 * push. onChanged carries only the cwd, so a listener has to fetch status or diff again.
 */
import { event, request } from '../declare';
import type {
  BranchListEntry,
  BranchRef,
  CommitResult,
  DiffSummary,
  ReviewDiff,
  ReviewFile,
  ReviewFolder,
  ReviewStatus,
  TaskReviewFolder,
} from '../records/review';

/**
 * Each request takes one object, which keeps its count at 1 however many fields it gains. diff
 * accepts a partial file reference, while stage, unstage and discard need it complete.
 */
export const review = {
  status: request<[args: TaskReviewFolder], ReviewStatus>('review:status', 1),
  diff: request<[args: Partial<ReviewFile> & { staged?: boolean }], ReviewDiff>('review:diff', 1),
  stage: request<[args: ReviewFile], true>('review:stage', 1),
  unstage: request<[args: ReviewFile], true>('review:unstage', 1),
  discard: request<[args: ReviewFile], true>('review:discard', 1),
  branches: request<[args: ReviewFolder], { branches: BranchListEntry[] }>('review:branches', 1),
  checkout: request<[args: ReviewFolder & BranchRef], BranchRef>('review:checkout', 1),
  createBranch: request<[args: ReviewFolder & BranchRef], BranchRef>('review:createBranch', 1),
  summary: request<[args: TaskReviewFolder], DiffSummary>('review:summary', 1),
  commit: request<[args: ReviewFolder & { message: string; stageAll?: boolean }], CommitResult>('review:commit', 1),
  push: request<[args: ReviewFolder], CommitResult>('review:push', 1),
  onChanged: event<{ cwd: string }>('review:changed'),
};
