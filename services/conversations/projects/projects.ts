/*
 * Stores projects in a table and keeps their history in the event log. Creating, pinning,
 * archiving and deleting record an event; updating, selecting and touching do not. Rows become
 * `Project` objects in queryProjects, except that createProject assembles its answer from the
 * values it has just written. An unknown id raises no error: reads answer null, and updates match
 * no row.
 */
import { randomUUID } from 'node:crypto';
import type { EventType, Fields, Project, ProjectInput, ProjectPatch } from '#bridge';
import { getDb, transaction } from '#services/db';
import { recordEvent } from '#services/event-log';
import { deriveProjectName, slugify } from './names';

/**
 * SQLite has no boolean type, so both flags are stored as 0 or 1.
 */
type ProjectRow = Omit<Project, 'pinned' | 'archived'> & { pinned: number; archived: number };

const COLUMNS = `id, name, slug, path, description, pinned, archived, created_at AS createdAt,
  updated_at AS updatedAt, last_activity_at AS lastActivityAt, last_opened_at AS lastOpenedAt`;

export function createProject({ name, path = null, description = null }: ProjectInput): Project {
  const id = randomUUID();
  const slug = slugify(name);
  const now = Date.now();
  getDb()
    .prepare(
      `INSERT INTO projects (id, name, slug, path, description, created_at, updated_at, last_activity_at)
       VALUES (@id, @name, @slug, @path, @description, @now, @now, @now)`,
    )
    .run({ id, name, slug, path, description, now });
  emitProjectEvent('project.created', id, { name, slug, path });
  // Has to agree with the INSERT, which sets three times to `now` and leaves last_opened_at and
  // both flags to the table.
  const times = { createdAt: now, updatedAt: now, lastActivityAt: now, lastOpenedAt: null };
  return { id, name, slug, path, description, pinned: false, archived: false, ...times };
}

export function listProjects(includeArchived = false): Project[] {
  const filter = includeArchived ? '' : 'WHERE archived = 0';
  // The rowid settles ties: of two projects active in the same millisecond, the one created later
  // comes first.
  return queryProjects(`${filter} ORDER BY pinned DESC, last_activity_at DESC, rowid DESC`);
}

export function getProject(id: string): Project | null {
  return queryProjects('WHERE id = ?', id)[0] ?? null;
}

/** By exact text: another spelling of the same folder finds nothing. */
function findProjectByPath(path: string): Project | null {
  // Among several projects with this path, one outside the archive wins, then the one stored
  // first.
  return queryProjects('WHERE path = ? ORDER BY archived, rowid', path)[0] ?? null;
}

/** The folder's project, taken out of the archive or created if need be. */
export function ensureProjectForPath(path: string, fallbackName?: string): Project {
  const project = findProjectByPath(path);
  if (!project) return createProject({ name: fallbackName || deriveProjectName(path), path });
  if (project.archived) setProjectArchived(project.id, false);
  // The row was read before it left the archive, so its flag is corrected here instead of reading
  // it again.
  return { ...project, archived: false };
}

export function updateProject(
  id: string,
  { name = null, description = null, path = null }: ProjectPatch,
): Project | null {
  // coalesce keeps the stored value for a field that is null or left out, so a patch cannot reset
  // one to null. The slug changes only along with the name: 'Third' gives 'third', while a new
  // path leaves both alone.
  getDb()
    .prepare(
      `UPDATE projects SET name = coalesce(@name, name), slug = coalesce(@slug, slug), path = coalesce(@path, path),
         description = coalesce(@description, description), updated_at = @now
       WHERE id = @id`,
    )
    .run({ id, name, slug: name === null ? null : slugify(name), path, description, now: Date.now() });
  return getProject(id);
}

export function renameProject(id: string, name: string): void {
  updateProject(id, { name });
}

/**
 * Opening moves updated_at but not last_activity_at, so the project keeps its place in the list.
 */
export function selectProject(id: string): Project | null {
  getDb()
    .prepare('UPDATE projects SET last_opened_at = @now, updated_at = @now WHERE id = @id')
    .run({ id, now: Date.now() });
  return getProject(id);
}

/**
 * Moves the project up in listProjects and leaves updated_at alone.
 */
export function touchProject(id: string): void {
  getDb().prepare('UPDATE projects SET last_activity_at = ? WHERE id = ?').run(Date.now(), id);
}

export function setProjectPinned(id: string, pinned: boolean): void {
  getDb()
    .prepare('UPDATE projects SET pinned = ? WHERE id = ?')
    .run(pinned ? 1 : 0, id);
  emitProjectEvent('project.pinned', id, { pinned });
}

export function setProjectArchived(id: string, archived: boolean): void {
  getDb()
    .prepare('UPDATE projects SET archived = ? WHERE id = ?')
    .run(archived ? 1 : 0, id);
  emitProjectEvent('project.archived', id, { archived });
}

/** Its tasks stay, without a project. */
export function deleteProject(id: string): void {
  // One transaction, so that a failing DELETE also gives the tasks their project back. `changes`
  // is the number of tasks detached.
  const detachedConversations = transaction((db) => {
    const { changes } = db.prepare('UPDATE conversations SET project_id = NULL WHERE project_id = ?').run(id);
    db.prepare('DELETE FROM projects WHERE id = ?').run(id);
    return changes;
  });
  // Reached only when the transaction has succeeded, since a failure throws before it.
  emitProjectEvent('project.deleted', id, { detachedConversations });
}

/**
 * `clauses` becomes part of the SQL as it stands, so it must be fixed text; variable values go
 * into `values` and are bound to the placeholders.
 */
function queryProjects(clauses: string, ...values: string[]): Project[] {
  return getDb()
    .prepare<string[], ProjectRow>(`SELECT ${COLUMNS} FROM projects ${clauses}`)
    .all(...values)
    .map((row) => ({ ...row, pinned: row.pinned === 1, archived: row.archived === 1 }));
}

function emitProjectEvent(type: EventType, projectId: string, details: Fields): void {
  // The id is stored both with the event, where listEvents can filter by it, and in the payload.
  const payload = { projectId, ...details };
  recordEvent({ type, actorKind: 'user', projectId, entityKind: 'project', entityId: projectId, payload });
}
