// A commit's checks come from two lists: the older commit statuses, and the check runs.

import type { PullRequestCheck, PullRequestCheckStatus, PullRequestRef, RepoRef } from '#bridge';
import { errorMessage } from '#services/base';
import { githubRequest } from '../connection/request';
import { repoPath } from '../names';
import { readPages } from './paging';
import { getPullRequest } from './pull-requests';

type Source = PullRequestCheck['source'];

/**
 * Each of the two answers fills only one of these lists.
 */
interface RawChecks {
  statuses?: { context: string; state?: string; description: string | null; target_url: string | null }[];
  check_runs?: {
    name: string;
    status: string;
    conclusion?: string | null;
    output?: { summary?: string | null };
    details_url: string | null;
  }[];
}

/**
 * The last part of the address under the commit, for each source.
 */
const ROUTES: Record<Source, string> = { 'commit-status': 'status', 'check-run': 'check-runs' };
const FAILED_STATES = ['failure', 'error', 'timed_out', 'action_required'];

/**
 * A pull request without a head commit gets an empty `sha`, no checks and so the overall state
 * `neutral`.
 */
export async function getPullRequestStatus(ref: PullRequestRef): Promise<PullRequestCheckStatus> {
  const sha = (await getPullRequest(ref)).head.sha ?? '';
  const checks = await listChecks(ref, sha);
  return { sha, overall: overallState(checks.map(({ state }) => state)), checks };
}

export async function listChecks(ref: RepoRef, sha: string | null, signal?: AbortSignal): Promise<PullRequestCheck[]> {
  if (!sha) return [];
  const commitPath = `${repoPath(ref)}/commits/${encodeURIComponent(sha)}`;
  // Both lists are requested at once, but the result always has the statuses before the check
  // runs.
  const lists = [readChecks(commitPath, 'commit-status', signal), readChecks(commitPath, 'check-run', signal)];
  return (await Promise.all(lists)).flat();
}

/** A page that cannot be read ends the list with a pending entry, so that the rest cannot pass for success. */
function readChecks(commitPath: string, source: Source, signal?: AbortSignal): Promise<PullRequestCheck[]> {
  // Each source is paged separately. The entry made for an error is a page of one, shorter than
  // the 100 asked for, so `readPages` stops there and keeps the pages before it.
  return readPages(async (query) => {
    try {
      const answer = await githubRequest<RawChecks>(`${commitPath}/${ROUTES[source]}`, { query, signal });
      return parseChecks(answer).map((check) => ({ ...check, source }));
    } catch (error) {
      const description = errorMessage(error);
      return [{ context: 'Checks could not be read', state: 'pending', description, targetUrl: null, source }];
    }
  });
}

/**
 * The list that an answer lacks defaults to empty, so one parser serves both sources. A run's
 * conclusion counts only once it is completed: `in_progress` becomes `pending`, and `completed`
 * without a conclusion becomes `neutral`.
 */
function parseChecks({ statuses = [], check_runs = [] }: RawChecks): Omit<PullRequestCheck, 'source'>[] {
  return [
    ...statuses.map(({ context, state = 'pending', description, target_url }) => ({
      context,
      state,
      description,
      targetUrl: target_url,
    })),
    ...check_runs.map(({ name, status, conclusion, output, details_url }) => ({
      context: name,
      state: status === 'completed' ? (conclusion ?? 'neutral') : 'pending',
      description: output?.summary ?? null,
      targetUrl: details_url,
    })),
  ];
}

/**
 * The order of the tests is the ranking. One failure outweighs everything, and one pending check
 * outweighs any success: `success` with `pending` gives `pending`, `success` with `skipped` gives
 * `success`, and an empty list gives `neutral`.
 */
function overallState(states: string[]): PullRequestCheckStatus['overall'] {
  if (states.some((state) => FAILED_STATES.includes(state))) return 'failure';
  if (states.includes('pending')) return 'pending';
  return states.includes('success') ? 'success' : 'neutral';
}
