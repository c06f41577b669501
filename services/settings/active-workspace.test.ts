/*
 * Checks which folder counts as the active one, and which changes of it leave an event. The second
 * test moves a fake clock, because an answer is remembered for a second before the stored file is
 * looked at again.
 */
import { mkdirSync, rmdirSync, writeFileSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { userDataPath } from '#services/base';
import { listEvents } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { clearActiveWorkspace, getActiveWorkspace, setActiveWorkspace } from './active-workspace';

useDatabase();

function afterOneSecond(): string {
  // Exactly enough: a remembered path counts only while its age is below 1000 ms.
  vi.advanceTimersByTime(1000);
  return getActiveWorkspace();
}

test('only real changes are recorded, and a refused path changes nothing', () => {
  const folder = tempFolder();
  clearActiveWorkspace();
  // `sub` need not exist, as the path is resolved before it is checked.
  expect(setActiveWorkspace(`${folder}/sub/..`)).toEqual({ path: folder });
  setActiveWorkspace(folder);
  expect(() => setActiveWorkspace(' ')).toThrow('path must be a non-empty string');
  expect(() => setActiveWorkspace(`${folder}/gone`)).toThrow(`"${folder}/gone" does not exist`);
  expect(() => setActiveWorkspace(process.execPath)).toThrow('is not a directory');
  expect(getActiveWorkspace()).toBe(folder);
  clearActiveWorkspace();
  expect(getActiveWorkspace()).toBe(process.cwd());
  // Setting the same folder twice and the three refusals have left no event.
  expect(listEvents({ workspacePath: folder, order: 'asc' }).map(({ payload }) => payload)).toEqual([
    { action: 'set', from: process.cwd(), to: folder },
    { action: 'clear', from: folder },
  ]);
});

test('the stored folder counts while it exists, and an edit of the file is seen', () => {
  vi.useFakeTimers();
  const folder = `${tempFolder()}/ends in a blank `;
  mkdirSync(folder);
  setActiveWorkspace(folder);
  rmdirSync(folder);
  expect(afterOneSecond()).toBe(process.cwd());
  mkdirSync(folder);
  expect(afterOneSecond()).toBe(folder);

  const other = tempFolder();
  // With the line break no such folder exists, so the trimmed text is used.
  writeFileSync(userDataPath('active-workspace.txt'), `${other}\n  `);
  expect(afterOneSecond()).toBe(other);
});
