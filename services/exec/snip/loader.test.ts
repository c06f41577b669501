/*
 * Runs the filter loader on real temporary folders: shipped filters lie under the resources
 * folder, and the loader copies them into the `built-in` subfolder of the user's filter folder.
 * The tests change files, read the result through the listing functions and look at the change
 * messages that the desktop received. Each test ends with a shutdown, since the loader keeps its
 * tables, folder path and watcher between calls.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { snip } from '#bridge';
import { useDesktop } from '#tests/desktop';
import { tempFolder } from '#tests/temp';
import {
  initializeFilterLoader,
  listActiveFilters,
  listAllFilters,
  reloadAllFilters,
  shutdownFilterLoader,
} from './loader';

const desktop = useDesktop();
beforeEach(() => {
  desktop.app.paths.resources = tempFolder();
});
afterEach(shutdownFilterLoader);

const userFile = (name: string) => join(desktop.userData, 'snip', 'filters', name);
const shippedFile = (name: string) => join(desktop.app.paths.resources, 'snip-filters', name);
/**
 * The description serves as a marker that tells which of several files with one name won.
 */
const filterText = (name: string, description: string) =>
  `name: ${name}\ndescription: ${description}\nmatch: {command: x}\npipeline: []\n`;
const active = () => listActiveFilters().map(({ name, description }) => `${name} ${description}`);

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

test("the user's filters come first, each name at its first position with its last definition", () => {
  write(shippedFile('git/y.yaml'), filterText('Y', 'shipped'));
  write(shippedFile('git/z.yaml'), filterText('Z', 'shipped'));
  write(userFile('a.yaml'), filterText('X', 'a'));
  // Begins like the `built-in` folder but lies beside it, so it is the user's and overrides the
  // shipped Y.
  write(userFile('built-in-not.YML'), filterText('Y', 'b'));
  write(userFile('c/c.draft.yml'), filterText('X', 'c'));
  write(userFile('d.draft.yaml'), filterText('X', 'draft'));
  write(userFile('README.md'), 'notes');
  write(userFile('empty.yaml'), '');
  write(userFile('two.yaml'), `${filterText('A', 'a')}---\n${filterText('B', 'b')}`);

  // Counts files, not names: a.yaml, built-in-not.YML, c.draft.yml and the two copied built-in
  // files make 5. README.md and d.draft.yaml are neither loaded nor reported as errors.
  expect(reloadAllFilters()).toEqual({
    loaded: 5,
    errors: [
      { path: userFile('empty.yaml'), message: 'filter must be a YAML mapping' },
      { path: userFile('two.yaml'), message: expect.stringMatching(/^YAML parse failed: /) },
    ],
  });
  expect(active()).toEqual(['X c', 'Y b', 'Z shipped']);
  // The two X rows tie on name and source and keep their load order. The first is not marked,
  // because only a built-in row can count as overridden.
  expect(listAllFilters().map((row) => [row.name, row.description, row.source, row.overriddenByUser])).toEqual([
    ['X', 'a', 'user', false],
    ['X', 'c', 'user', false],
    ['Y', 'shipped', 'built-in', true],
    ['Y', 'b', 'user', false],
    ['Z', 'shipped', 'built-in', false],
  ]);
  expect(desktop.received(snip.onFiltersChanged)).toHaveLength(1);
});

test('a start restores a deleted built-in filter and keeps an edited one', () => {
  write(shippedFile('a.yaml'), filterText('A', 'shipped'));
  write(shippedFile('b.yaml'), filterText('B', 'shipped'));
  initializeFilterLoader();
  write(userFile('built-in/a.yaml'), filterText('A', 'edited'));
  rmSync(userFile('built-in/b.yaml'));
  // The loader still knows its folder, so a reload does not copy again and B stays away.
  reloadAllFilters();
  expect(active()).toEqual(['A edited']);

  // Makes the loader forget its folder, so the next start copies the missing file again.
  shutdownFilterLoader();
  initializeFilterLoader();
  expect(active()).toEqual(['A edited', 'B shipped']);
});

test('follows a new folder, a save by renaming, a broken edit and a deletion', async () => {
  const logged = vi.spyOn(console, 'log');
  initializeFilterLoader();
  // The edits below need a running watcher, and this message comes from its ready callback.
  await expect.poll(() => logged).toHaveBeenCalledWith(expect.stringContaining('[snip-loader] watching'));
  expect(desktop.received(snip.onFiltersChanged)).toEqual([]);
  const file = userFile('new/deep/a.yaml');

  write(file, filterText('A', 'first'));
  await expect.poll(active).toEqual(['A first']);
  expect(desktop.received(snip.onFiltersChanged)).not.toEqual([]);

  write(`${file}.tmp`, filterText('A', 'second'));
  renameSync(`${file}.tmp`, file);
  await expect.poll(active).toEqual(['A second']);

  // The list is never closed, so parsing fails; the filter disappears instead of staying at its
  // last good version.
  write(file, 'name: [');
  await expect.poll(active).toEqual([]);
  write(file, filterText('A', 'mended'));
  await expect.poll(active).toEqual(['A mended']);

  // The loader ignores folder events, so the removal has to reach it for the file itself.
  rmSync(userFile('new'), { recursive: true });
  await expect.poll(active).toEqual([]);
});
