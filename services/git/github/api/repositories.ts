/*
 * Reads repositories, branch comparisons and issues over GitHub's REST interface and turns the
 * snake_case records into the bridge's types. A call settles its path and query first, awaits
 * `githubRequest`, and maps the answer. Refusals and lost connections are not caught here, so they
 * reach the caller as thrown errors. Nothing is kept between calls, and none depends on an earlier
 * one.
 */
import type { BranchComparison, GitHubIssue, GitHubListQuery, GitHubPaging, GitHubRepository, RepoRef } from '#bridge';
import { asString, listOf } from '#services/base';
import { isValidRefName } from '../../ref-names';
import { githubRequest } from '../connection/request';
import { repoPath } from '../names';
import { latestFirst, MAX_PAGE_SIZE, pageNumber, pageSize, readPages } from './paging';
import { parseIssue, parseRepoList, type RawFile, type RawIssue, type RawUser } from './wire';

interface RawComparison {
  status: string;
  ahead_by: number;
  behind_by: number;
  commits?: { sha: string; author?: RawUser; commit?: { message?: string; author?: { name?: string } | null } }[];
  files?: RawFile[];
}

/** The page that is named, or else all of them. */
export async function listAccessibleRepositories(paging?: GitHubPaging): Promise<GitHubRepository[]> {
  // Without a `perPage` the largest page is asked for, so that reading everything takes the fewest
  // requests.
  const per_page = pageSize(paging?.perPage ?? MAX_PAGE_SIZE);
  const query = { per_page, sort: 'updated', affiliation: 'owner,collaborator,organization_member' };
  const readPage = async ({ page }: { page: number }) =>
    listOf(await githubRequest('/user/repos', { query: { ...query, page } }));
  // Only an undefined `page` reads everything. `page: 0` counts as a named page and goes through
  // `pageNumber`.
  if (paging?.page === undefined) return parseRepoList(await readPages(readPage, per_page));
  return parseRepoList(await readPage({ page: pageNumber(paging.page) }));
}

export async function getRepository(ref: RepoRef, signal?: AbortSignal): Promise<GitHubRepository> {
  // The single record is wrapped in an array to pass the same filter as a list. An answer without
  // a string `full_name` drops out, and `repository` is then undefined.
  const [repository] = parseRepoList([await githubRequest(repoPath(ref, 'Invalid repository owner/name'), { signal })]);
  if (!repository) throw new Error('Unexpected repo response shape');
  return repository;
}

/** `head` may be "owner:branch". */
export async function compareBranchToBase({
  base,
  head,
  ...ref
}: RepoRef & { base: string; head: string }): Promise<BranchComparison> {
  const path = repoPath(ref);
  // A ref name can't contain a colon, so "owner:branch" would fail the check and has to go round
  // it.
  if (!asString(head)?.includes(':') && !isValidRefName(head)) throw new Error('Invalid head ref');
  if (!isValidRefName(base)) throw new Error('Invalid base ref');
  // Encoding keeps a slash in a branch name from adding a path segment: `main` and `octo:feat/x`
  // give `main...octo%3Afeat%2Fx`.
  const range = `${encodeURIComponent(base)}...${encodeURIComponent(head)}`;
  const {
    status,
    ahead_by,
    behind_by,
    commits = [],
    files = [],
  } = await githubRequest<RawComparison>(`${path}/compare/${range}`);
  return {
    base,
    head,
    status,
    aheadBy: ahead_by,
    behindBy: behind_by,
    commits: commits.map(({ sha, author, commit }) => ({
      sha,
      message: commit?.message ?? '',
      author: author?.login ?? commit?.author?.name ?? null,
    })),
    files: files.map(({ filename, additions, deletions, status }) => ({ filename, additions, deletions, status })),
  };
}

export async function listIssues(args: GitHubListQuery & { labels?: string }): Promise<GitHubIssue[]> {
  const query = { ...latestFirst(args), labels: asString(args.labels) };
  const entries = await githubRequest<RawIssue[]>(`${repoPath(args)}/issues`, { query });
  // Pull requests are dropped after the page was read, so a page can hold fewer issues than were
  // asked for, even none, while later pages still have some.
  return entries.filter((entry) => !entry.pull_request).map(parseIssue);
}
