// Which repository a project works on, and where its clone is.

import type { GitHubRepository, RepoLink } from '#bridge';
import { getDb } from '#services/db';

/**
 * The aliases match the members of `RepoLink`, so rows need no conversion.
 */
const COLUMNS = `project_id AS projectId, repo_id AS repoId, full_name AS fullName, owner, name,
  default_branch AS defaultBranch, html_url AS htmlUrl, clone_url AS cloneUrl, local_path AS localPath,
  linked_at AS linkedAt`;

/**
 * The conflict is on the project alone, so a project has at most one link: a second one replaces
 * the repository in place and renews `linked_at`.
 */
const UPSERT_SQL = `
  INSERT INTO project_github_repos
    (project_id, repo_id, full_name, owner, name, default_branch, html_url, clone_url, local_path, linked_at)
  VALUES (@projectId, @id, @fullName, @owner, @name, @defaultBranch, @htmlUrl, @cloneUrl, @localPath, @now)
  ON CONFLICT (project_id) DO UPDATE SET
    repo_id = @id, full_name = @fullName, owner = @owner, name = @name, default_branch = @defaultBranch,
    html_url = @htmlUrl, clone_url = @cloneUrl, local_path = coalesce(@localPath, local_path), linked_at = @now
  RETURNING ${COLUMNS}`;

/** Without a `localPath` the stored one stays. */
export function upsertRepoLink(projectId: string, repo: GitHubRepository, localPath: string | null): RepoLink {
  // `projectId` and `localPath` come after the spread, so that a `localPath` which `repo` already
  // carries can't win over the argument. Members without a placeholder in the SQL, such as
  // `sshUrl`, are not stored.
  const [link] = getDb()
    .prepare<object, RepoLink>(UPSERT_SQL)
    .all({ ...repo, projectId, localPath, now: Date.now() });
  if (!link) throw new Error('Repo link persistence failed');
  return link;
}

export function getRepoLinkForProject(projectId: string): RepoLink | null {
  const select = getDb().prepare<[string], RepoLink>(
    `SELECT ${COLUMNS} FROM project_github_repos WHERE project_id = ?`,
  );
  return select.get(projectId) ?? null;
}

/**
 * Only the row goes: the clone's folder stays on disk. A project without a link is no error.
 */
export function unlinkRepoFromProject(projectId: string): void {
  getDb().prepare('DELETE FROM project_github_repos WHERE project_id = ?').run(projectId);
}

/** Adds the clone of a linked project, of any one when there are several. */
export function enrichRepoWithLocalPath(repo: GitHubRepository): GitHubRepository {
  // Without the null check, a link that has no clone could be picked while another project's link
  // has one.
  const sql = 'SELECT local_path AS localPath FROM project_github_repos WHERE full_name = ? AND local_path IS NOT NULL';
  // `get` gives undefined when nothing matches, and spreading that adds nothing. `localPath` is
  // then absent, not null.
  return { ...repo, ...getDb().prepare<[string], { localPath: string }>(sql).get(repo.fullName) };
}
