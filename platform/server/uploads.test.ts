/*
 * Stores uploads under hostile names and checks that each lands one fresh folder deep inside
 * `uploads`.
 */
import { join, relative } from 'node:path';
import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { tempFolder } from '#tests/temp';
import { createUploads } from './uploads';

test('no name leads out of the folder', async () => {
  const temp = tempFolder();
  const store = createUploads(join(temp, 'uploads'));
  for (const name of ['../../../out.txt', '/etc/out.txt', '..', '../..', '.', '/', '']) {
    const path = await store(name, Readable.from('a'));
    // `../..` has the base name `..` and `/` an empty one; both become `file`.
    expect(relative(temp, path)).toMatch(/^uploads[/\\]\w+[/\\](out\.txt|file)$/);
  }
});
