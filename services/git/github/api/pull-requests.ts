/*
 * Creates, lists and reads pull requests and their changed files through GitHub's REST interface.
 * Each function builds its address from the given reference, sends one request and converts the
 * raw answer into the program's own types. Input for a new pull request is checked first, so a bad
 * branch or title costs no request.
 */
import type {
  CreatePullRequestInput,
  GitHubListQuery,
  GitHubPaging,
  GitHubPullRequest,
  PullRequestFile,
  PullRequestRef,
} from '#bridge';
import { asString, trimmedText } from '#services/base';
import { isValidRefName } from '../../ref-names';
import { githubRequest } from '../connection/request';
import { pullRequestPath, repoPath } from '../names';
import { latestFirst, pageNumber, pageSize } from './paging';
import { parseFile, parsePullRequest, type RawFile, type RawPullRequest } from './wire';

export const FILE_PAGE_SIZE = 50;

export async function createPullRequest(input: CreatePullRequestInput): Promise<GitHubPullRequest> {
  const { title, head, headLabel, base } = input;
  const path = `${repoPath(input)}/pulls`;
  if (!isValidRefName(base)) throw new Error('Invalid base branch');
  // A head may be written as owner and branch: for "octo:fix" only "fix" is checked, and a plain
  // "fix" is checked whole.
  if (!isValidRefName(asString(head)?.split(':')[1] ?? head)) throw new Error('Invalid head branch');
  if (!trimmedText(title)) throw new Error('PR title is required');
  // A `headLabel` that is not empty is sent in place of `head`.
  const body = { title, body: input.body ?? '', head: headLabel || head, base, draft: Boolean(input.draft) };
  return parsePullRequest(await githubRequest(path, { body }));
}

export async function listPullRequests(args: GitHubListQuery): Promise<GitHubPullRequest[]> {
  const entries = await githubRequest<RawPullRequest[]>(`${repoPath(args)}/pulls`, { query: latestFirst(args) });
  return entries.map(parsePullRequest);
}

export async function getPullRequest(ref: PullRequestRef, signal?: AbortSignal): Promise<GitHubPullRequest> {
  return parsePullRequest(await githubRequest(pullRequestPath(ref), { signal }));
}

export async function listPullRequestFiles(
  args: PullRequestRef & GitHubPaging,
  signal?: AbortSignal,
): Promise<PullRequestFile[]> {
  // Sizes are forced into 1 to 100 and pages start at 1, so a `perPage` of 500 asks for 100.
  const query = { page: pageNumber(args.page), per_page: pageSize(args.perPage ?? FILE_PAGE_SIZE) };
  return (await githubRequest<RawFile[]>(`${pullRequestPath(args)}/files`, { query, signal })).map(parseFile);
}
