/*
 * Drives the project requests through `desktop.call` over a test database. Results are checked in
 * the answers, in the event log and, after a deletion, in the tasks that belonged to the project.
 * Where order or time matters, Date.now is replaced so that the timestamps are known.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { projects } from '#bridge';
import { listEvents } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { createConversation, getConversation } from '../store/conversations';
import { registerProjectsHandlers } from './handlers';

const desktop = useDatabase();
beforeEach(registerProjectsHandlers);

const create = (name: string, path?: string) => desktop.call(projects.create, { name, path });
/**
 * Oldest first and cut to type and payload, so that a test can compare a whole history or take the
 * last event.
 */
const eventsOf = (projectId: string) =>
  listEvents({ projectId, order: 'asc' }).map(({ type, payload }) => [type, payload]);

// Trailing separators, single or doubled, do not hide the last folder. '/' has no folder and names
// itself, and since it holds no letter or digit its slug falls back to 'project'.
it.each([
  ['/home/me/My App (Beta)!/', 'My App (Beta)!', 'my-app-beta'],
  ['C:\\code\\site\\\\', 'site', 'site'],
  ['/', '/', 'project'],
])('names the project of %s', async (path, name, slug) => {
  expect(await desktop.call(projects.ensureForPath, path)).toMatchObject({ name, slug, path });
});

it('finds a folder’s project by the exact text, and takes it out of the archive', async () => {
  const project = await desktop.call(projects.ensureForPath, '/code/app', 'Named');
  await desktop.call(projects.setArchived, project.id, true);

  // No name is sent this time, and 'Named' stays because the row is found by its path. The answer
  // equals the first one in full, as archiving and its undoing move no timestamp.
  expect(await desktop.call(projects.ensureForPath, '/code/app')).toEqual(project);
  expect(await desktop.call(projects.list)).toEqual([project]);
  // One more slash makes another text, hence another project.
  expect((await desktop.call(projects.ensureForPath, '/code/app/')).id).not.toBe(project.id);
  expect(eventsOf(project.id)).toEqual([
    ['project.created', { projectId: project.id, name: 'Named', slug: 'named', path: '/code/app' }],
    ['project.archived', { projectId: project.id, archived: true }],
    ['project.archived', { projectId: project.id, archived: false }],
  ]);
});

it('lists pinned projects first, then by activity, and archived ones on demand', async () => {
  let now = 1000;
  // Each reading is later than the one before, so no two projects tie on their activity.
  vi.spyOn(Date, 'now').mockImplementation(() => now++);
  await desktop.call(projects.setPinned, (await create('pinned')).id, true);
  const busy = await create('busy');
  await create('idle');
  await desktop.call(projects.setArchived, (await create('archived')).id, true);
  // Assigning a task counts as activity, which lifts 'busy' above the two projects created after
  // it.
  await desktop.call(projects.assignConversation, createConversation('m').id, busy.id);

  const names = async (includeArchived: boolean) =>
    (await desktop.call(projects.list, { includeArchived })).map(({ name }) => name);
  expect(await names(false)).toEqual(['pinned', 'busy', 'idle']);
  expect(await names(true)).toEqual(['pinned', 'busy', 'archived', 'idle']);
});

it('renames, patches and selects, keeping what a patch leaves out or sends as null', async () => {
  const { id, name } = await desktop.call(projects.create, { name: ' As sent ', description: 'kept' });
  expect(name).toBe(' As sent ');
  await desktop.call(projects.rename, id, ' New Name ');
  // The null leaves the description as it was, and only the path changes. lastOpenedAt is still
  // null because nothing has selected the project yet.
  expect(await desktop.call(projects.update, id, { description: null, path: '/code' })).toMatchObject({
    name: 'New Name',
    slug: 'new-name',
    description: 'kept',
    lastOpenedAt: null,
  });
  await desktop.call(projects.update, id, { name: 'Third' });
  // Fixed only now, so that a 7 in the answer can stem from the selection alone.
  vi.spyOn(Date, 'now').mockReturnValue(7);
  expect(await desktop.call(projects.select, id)).toMatchObject({
    slug: 'third',
    path: '/code',
    lastOpenedAt: 7,
    updatedAt: 7,
  });
});

it('leaves the tasks of a deleted project in place, and records how many', async () => {
  const { id: projectId } = await create('doomed');
  const task = createConversation('m', { projectId });
  // This task starts in the project and is taken out again, so it must not be counted: the
  // deletion detaches one task, not two.
  await desktop.call(projects.assignConversation, createConversation('m', { projectId }).id, null);
  const other = createConversation('m', { projectId: (await create('other')).id });
  await desktop.call(projects.delete, projectId);

  // A task of another project must keep its place.
  expect(getConversation(other.id)?.projectId).toBe(other.projectId);
  expect(getConversation(task.id)).toMatchObject({ projectId: null });
  expect(await desktop.call(projects.list)).toMatchObject([{ name: 'other' }]);
  expect(eventsOf(projectId).at(-1)).toEqual(['project.deleted', { projectId, detachedConversations: 1 }]);
});

it('opens and copies the folder, and passes on the system’s refusal', async () => {
  const { id } = await create('app', '/code/app');
  await desktop.call(projects.openFolder, id);
  await desktop.call(projects.copyPath, id);
  expect([desktop.opener.opened, desktop.clipboard.written]).toEqual([['/code/app'], ['/code/app']]);

  // Once `failure` is set the opener refuses, and its own words reach the caller instead of the
  // fallback 'open failed'.
  desktop.opener.failure = 'no file manager';
  await expect(desktop.call(projects.openFolder, id)).rejects.toThrow('no file manager');
});

it('refuses blank input and reads of a missing project, but not commands on one', async () => {
  const { id } = await create('no folder');
  await expect(create('  ')).rejects.toThrow('name required');
  await expect(desktop.call(projects.rename, id, ' ')).rejects.toThrow('name required');
  await expect(desktop.call(projects.ensureForPath, '')).rejects.toThrow('path required');
  await expect(desktop.call(projects.copyPath, id)).rejects.toThrow('project has no path');
  await expect(desktop.call(projects.get, 'gone')).rejects.toThrow('Project not found');
  await expect(desktop.call(projects.update, 'gone', { name: 'x' })).rejects.toThrow('Project not found');
  // An UPDATE that matches no row is not an error, so the command still answers true.
  expect(await desktop.call(projects.rename, 'gone', 'x')).toBe(true);
});
