// `npm run bench [-- name…]` runs each `<name>.bench.ts` of this folder, or all of them, in a process of its own.

import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { findBrowser } from '../../platform/find-browser.js';

const SUFFIX = '.bench.ts';
/** Only ends a benchmark that hangs. */
const TIME_LIMIT_MS = 15 * 60_000;

// Figures are those of a user's browser.
process.env.OSKAVEL_BROWSER ??= findBrowser();

const all = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith(SUFFIX))
  .map((file) => file.slice(0, -SUFFIX.length));
const named = process.argv.slice(2);

const unknown = named.find((name) => !all.includes(name));
if (unknown) {
  console.error(`There is no benchmark "${unknown}". Choose from: ${all.join(', ')}`);
  process.exit(1);
}

for (const name of named.length > 0 ? named : all) {
  const file = join(import.meta.dirname, name + SUFFIX);
  const { status, signal, error } = spawnSync(process.execPath, ['--import', 'tsx', file], {
    stdio: 'inherit',
    timeout: TIME_LIMIT_MS,
  });
  if (status === 0) continue;
  console.error(`The benchmark "${name}" failed: ${error?.message ?? signal ?? `status ${status}`}`);
  process.exitCode = 1;
}
