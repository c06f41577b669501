// What it costs the back end to hash a diff that is larger than any string.

import { randomBytes } from 'node:crypto';
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { createRepository, PLAIN_GIT } from '#tests/git';
import { currentDiffHash } from '../../services/verification/workspace-tools/git-state';
import { figure, measure } from './figures';

/**
 * 600 million bytes exceed the longest string V8 can hold, about 537 million characters, so the
 * diff cannot be read as one.
 */
const MEGABYTES = 600;

Object.assign(process.env, PLAIN_GIT);
const { root } = createRepository({ 'data.bin': '' });
/**
 * The hash of the unchanged repository, which the hash of the changed one must differ from.
 */
const clean = await currentDiffHash(root);
for (let written = 0; written < MEGABYTES; written++) appendFileSync(join(root, 'data.bin'), randomBytes(1_000_000));

/**
 * Read after the file is written, so that the memory used for writing is part of the baseline.
 */
const before = process.memoryUsage.rss();
let peak = before;
const watch = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 20);
const { ms, longestPauseMs } = await measure(async () => {
  // The old hash or none at all would mean that the figures describe work that was not done.
  if ([clean, undefined].includes(await currentDiffHash(root))) throw new Error('the change was not hashed');
});
clearInterval(watch);

const name = `diff hash of a changed file of ${MEGABYTES} MB`;
figure(name, ms / 1000, 's');
figure(`${name}, growth of memory`, (peak - before) / 1e6, 'MB', 'aim: under 100 MB');
figure(`${name}, longest pause`, longestPauseMs, 'ms');
