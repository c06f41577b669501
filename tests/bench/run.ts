// `npm run bench [name…]` runs each `<name>.bench.ts` of this folder, or all of them, in a process of its own.

import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';

const SUFFIX = '.bench.ts';
const named = process.argv.slice(2).map((name) => name + SUFFIX);
const all = readdirSync(import.meta.dirname).filter((file) => file.endsWith(SUFFIX));

for (const file of named.length > 0 ? named : all) {
  const { status } = spawnSync(process.execPath, ['--import', 'tsx', join(import.meta.dirname, file)], {
    stdio: 'inherit',
  });
  if (status !== 0) process.exitCode = 1;
}
