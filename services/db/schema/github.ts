/**
 * Defines the links from projects and conversations to GitHub. `project_id` is the primary key, so
 * a project has at most one repository, yet several projects may share one, as the index on
 * `full_name` is not unique.
 */
export const PROJECT_REPOS_SQL = `
  CREATE TABLE IF NOT EXISTS project_github_repos (
    project_id TEXT PRIMARY KEY REFERENCES projects (id) ON DELETE CASCADE,
    repo_id INTEGER NOT NULL,
    full_name TEXT NOT NULL,
    owner TEXT NOT NULL,
    name TEXT NOT NULL,
    default_branch TEXT NOT NULL,
    html_url TEXT NOT NULL,
    clone_url TEXT NOT NULL,
    local_path TEXT,
    linked_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_project_github_repos_full_name ON project_github_repos (full_name);
`;

/**
 * The key has three parts, so a pull request can belong to several conversations but only once to
 * each.
 */
export const PULL_REQUESTS_SQL = `
  CREATE TABLE IF NOT EXISTS conversation_pull_requests (
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    pr_number INTEGER NOT NULL,
    full_name TEXT NOT NULL,
    html_url TEXT NOT NULL,
    title TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    repo_id INTEGER,
    base_sha TEXT,
    head_sha TEXT,
    updated_at INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (conversation_id, full_name, pr_number)
  );
`;
