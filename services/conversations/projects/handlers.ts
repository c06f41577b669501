/*
 * Connects the project requests of the bridge to the functions that store projects, and checks
 * input on the way. Requests that answer a project turn a missing one into an error, while those
 * that merely act go through `command` and answer true.
 */
import { type Project, projects, type Request } from '#bridge';
import { desktop } from '#platform';
import { asString, handle, messageOr } from '#services/base';
import { setConversationProject } from '../store/setters';
import {
  createProject,
  deleteProject,
  ensureProjectForPath,
  getProject,
  listProjects,
  renameProject,
  selectProject,
  setProjectArchived,
  setProjectPinned,
  updateProject,
} from './projects';

/** Nothing is pushed: the interface reloads the list after each request. */
export function registerProjectsHandlers(): void {
  // Only a literal true brings in archived projects.
  handle(projects.list, (options?) => listProjects(options?.includeArchived === true), messageOr('list failed'));
  handle(projects.get, (id) => found(getProject(id)), messageOr('get failed'));
  // A blank name is refused, but any other is stored as sent, spaces included; rename trims it.
  handle(
    projects.create,
    (input) => createProject({ ...input, name: nonBlank(input?.name) }),
    messageOr('create failed'),
  );
  handle(projects.select, (id) => found(selectProject(id)), messageOr('select failed'));
  // A missing patch acts as an empty one, which still moves updated_at.
  handle(projects.update, (id, patch) => found(updateProject(id, patch ?? {})), messageOr('update failed'));
  handle(projects.ensureForPath, ensureForPath, messageOr('ensure failed'));
  command(projects.rename, 'rename', (id, name) => renameProject(id, nonBlank(name).trim()));
  command(projects.setPinned, 'pin', setProjectPinned);
  command(projects.setArchived, 'archive', setProjectArchived);
  command(projects.delete, 'delete', deleteProject);
  // folderOf throws inside the action, so without a path the system is not asked at all.
  command(projects.openFolder, 'open', (id) => desktop().opener.path(folderOf(id)));
  command(projects.copyPath, 'copy', (id) => desktop().clipboard.writeText(folderOf(id)));
  command(projects.assignConversation, 'assign', (id, projectId) => setConversationProject(id, projectId ?? null));
}

/** A request that answers true once `action` is through. */
function command<Sent extends unknown[]>(
  request: Request<never, true, Sent>,
  verb: string,
  action: (...args: Sent) => void | Promise<void>,
): void {
  const run = async (...args: Sent): Promise<true> => {
    // Without the await, a folder that the system refuses to open would still be answered with
    // true.
    await action(...args);
    return true;
  };
  handle(request, run, messageOr(`${verb} failed`));
}

function ensureForPath(path: string, fallbackName?: string): Project {
  if (!asString(path)) throw new Error('path required');
  return ensureProjectForPath(path, fallbackName);
}

function found(project: Project | null): Project {
  if (!project) throw new Error('Project not found');
  return project;
}

function nonBlank(name: string): string {
  if (!asString(name)?.trim()) throw new Error('name required');
  return name;
}

/**
 * A missing project and one without a folder end in the same error.
 */
function folderOf(id: string): string {
  const path = getProject(id)?.path;
  if (!path) throw new Error('project has no path');
  return path;
}
