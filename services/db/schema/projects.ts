/**
 * Defines the `projects` table. A slug may be empty or shared, since nothing makes it unique; the
 * index lists active or archived projects by latest activity.
 */
export const PROJECTS_SQL = `
  CREATE TABLE IF NOT EXISTS projects (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    slug TEXT NOT NULL DEFAULT '',
    path TEXT,
    description TEXT,
    pinned INTEGER NOT NULL DEFAULT 0,
    archived INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL DEFAULT 0,
    last_activity_at INTEGER NOT NULL,
    last_opened_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_projects_archived_activity ON projects (archived, last_activity_at DESC);
`;
