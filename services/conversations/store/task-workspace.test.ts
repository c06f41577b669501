/*
 * Checks which folder a task or a project works in, and which task ids are refused.
 */
import { expect, test } from 'vitest';
import { setActiveWorkspace } from '#services/settings';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { createProject } from '../projects/projects';
import { createConversation } from './conversations';
import { getProjectWorkspace, getTaskWorkspace } from './task-workspace';

useDatabase();

test("a task works in its worktree, else in its project's folder, else in the active workspace", () => {
  const { path: active } = setActiveWorkspace(tempFolder());
  const { id: projectId } = createProject({ name: 'app', path: '/code/app' });
  const withoutFolder = createProject({ name: 'notes' }).id;
  // Each place lacks something that the one before it had. A project without a folder, an unknown
  // project and no project at all end alike, at the active workspace.
  const places = [
    { projectId, worktreePath: '/trees/one' },
    { projectId },
    { projectId: withoutFolder },
    { projectId: 'gone' },
    {},
  ];

  const tasks = places.map((place) => createConversation('m', place).id);
  expect(tasks.map(getTaskWorkspace)).toEqual(['/trees/one', '/code/app', active, active, active]);
  expect([undefined, null].map(getTaskWorkspace)).toEqual([active, active]);
  expect([projectId, 'gone', null].map(getProjectWorkspace)).toEqual(['/code/app', active, active]);
});

// Only undefined and null mean that there is no task. A blank id, a number or the id of a task
// that is gone throws, and does not quietly give the active workspace.
test.each([
  [' ', 'A valid task ID is required.'],
  [7, 'A valid task ID is required.'],
  ['gone', 'The task no longer exists.'],
])('the id %j gets no folder', (id, message) => {
  expect(() => getTaskWorkspace(id as string)).toThrow(message);
});
