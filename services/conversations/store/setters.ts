// Every setter moves the task's `updated_at`, and changes nothing when the task does not exist.

import { getDb, prepared, transaction } from '#services/db';
import { touchProject } from '../projects/projects';
import { ftsUpsertConversation } from './session-index';

/** A generated title may arrive after its task was deleted, and must then leave no search hit. */
export function updateConversationTitle(id: string, title: string): void {
  transaction((db) => {
    const former = db.prepare('SELECT title FROM conversations WHERE id = ?').pluck().get(id);
    if (former === undefined || former === title) return;
    // A null title tells that the index has no row for it yet, which saves a slow delete. So null is never written.
    setColumns(id, { title: title ?? '' });
    ftsUpsertConversation(id, title, { isFirstTitle: former === null });
  });
}

export function updateConversationModel(id: string, model: string): void {
  setColumns(id, { model });
}

export function setConversationProject(id: string, projectId: string | null): void {
  if (setColumns(id, { project_id: projectId }) && projectId) touchProject(projectId);
}

/** A closed task that is taken out of the archive is open again. */
export function setConversationArchived(id: string, archived: boolean): void {
  setColumns(id, archived ? { archived: 1 } : { archived: 0, closed_at: null });
}

export function setConversationPinned(id: string, pinned: boolean): void {
  const now = Date.now();
  setColumns(id, { pinned_at: pinned ? now : null }, now);
}

/** Closing archives the task, and reopening takes it out of the archive. */
export function setConversationClosed(id: string, closed: boolean): void {
  const now = Date.now();
  setColumns(id, { closed_at: closed ? now : null, archived: closed ? 1 : 0 }, now);
}

export function isPlanModeActive(id: string): boolean {
  return prepared(getDb(), 'SELECT plan_mode_active FROM conversations WHERE id = ?').pluck().get(id) === 1;
}

/** False when the task does not exist. */
export function setPlanModeActive(id: string, active: boolean): boolean {
  return setColumns(id, { plan_mode_active: active ? 1 : 0 });
}

/** Marks the task, and its project, as active just now. */
export function touchConversation(id: string): void {
  const touch = 'UPDATE conversations SET updated_at = ? WHERE id = ? RETURNING project_id';
  const projectId = prepared<unknown[], string | null>(getDb(), touch).pluck().get(Date.now(), id);
  if (projectId) touchProject(projectId);
}

function setColumns(id: string, values: Record<string, string | number | null>, now = Date.now()): boolean {
  const assignments = Object.keys(values).map((column) => `${column} = ?`);
  const update = getDb().prepare(`UPDATE conversations SET ${assignments}, updated_at = ? WHERE id = ?`);
  return update.run(...Object.values(values), now, id).changes > 0;
}
