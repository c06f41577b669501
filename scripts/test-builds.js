// What tests build for themselves is built once for a whole run of tests or a benchmark, however many files need it.

import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT } from './run.js';
import { alone, fingerprint } from './steps.js';

/** The run's folder. The process that asks first owns it, and hands it down to the processes that it starts. */
export function testBuildsFolder() {
  if (process.env.OSKAVEL_TEST_BUILDS) return process.env.OSKAVEL_TEST_BUILDS;
  // Below the repository, where a bundle finds the unbundled packages.
  const folder = join(ROOT, 'dist', 'test', randomUUID());
  process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
  process.env.OSKAVEL_TEST_BUILDS = folder;
  return folder;
}

/**
 * Answers the folder that `make` has filled for this source, now or earlier in the run.
 * @param {string} source
 * @param {(folder: string) => Promise<void>} make
 */
export async function buildOnce(source, make) {
  const folder = join(testBuildsFolder(), fingerprint(source));
  const done = join(folder, '.built');
  await alone(`test-build-${fingerprint(folder)}`, async () => {
    if (existsSync(done)) return;
    rmSync(folder, { recursive: true, force: true });
    mkdirSync(folder, { recursive: true });
    await make(folder);
    writeFileSync(done, '');
  });
  return folder;
}
