/*
 * Checks that uploads stay in their private folder for names that point elsewhere, and that a path
 * `begin` did not hand out is refused.
 */
import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '#tests/temp';
import { createUploads } from './uploads';

test('no name and no path leads out of the folder', async () => {
  const temp = tempFolder();
  const uploads = createUploads(temp);
  // Names without a usable last part, such as `..` or `/`, must become `file`.
  for (const name of ['../../../out.txt', '/etc/out.txt', '..', '../..', '.', '/', '']) {
    expect(relative(temp, await uploads.begin(name))).toMatch(/^oskavel-uploads-\w+[/\\]\w+[/\\](out\.txt|file)$/);
  }
  await expect(uploads.append(join(temp, 'out.txt'), 'YQ==')).rejects.toThrow('No such upload');
  expect(existsSync(join(temp, 'out.txt'))).toBe(false);
});
