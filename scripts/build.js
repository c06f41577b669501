// Builds what is stale. `node scripts/build.js [target…]` does it for the named targets, or for all of them.

import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isTestCode } from './layers.js';
import { ROOT, run } from './run.js';
import { alone, fingerprint, readIfThere, showingLife, writeWhole } from './steps.js';

/** The folders that each target is made from. compile.js knows how. */
const SOURCES = {
  app: ['app', 'bridge', 'platform', 'services'],
  worker: ['bridge', 'worker'],
  page: ['bridge', 'platform'],
  vendor: ['ui/vendor'],
  ui: ['bridge', 'ui'],
};
const SOURCES_OF_ALL = ['package.json', 'package-lock.json', 'scripts/bundle.js', 'scripts/compile.js'];

/** Answers whether the targets are up to date now. */
export async function build(targets = Object.keys(SOURCES)) {
  if (staleAmong(targets).length === 0) return true;
  return alone('build', async () => {
    // Whoever held the lock may have done the work.
    const stale = staleAmong(targets);
    if (stale.length === 0) return true;
    const names = stale.map(({ target }) => target);
    console.log(`Building ${names.join(', ')}…`);
    // A process of its own keeps the compilers out of the program's memory, and a test's NODE_ENV out of the build.
    const compile = () => run(process.execPath, ['scripts/compile.js', ...names], { NODE_ENV: 'production' });
    if (!(await showingLife('building', compile))) return false;
    for (const { target, stamp } of stale) writeWhole(stampFile(target), stamp);
    return true;
  });
}

function staleAmong(targets) {
  return targets
    .map((target) => ({ target, stamp: stampOf(target) }))
    .filter(({ target, stamp }) => readIfThere(stampFile(target)) !== stamp);
}

function stampFile(target) {
  return join(ROOT, 'dist', `.built-${target}`);
}

function stampOf(target) {
  const paths = SOURCES[target].flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true }).map((path) => `${folder}/${path.replaceAll('\\', '/')}`),
  );
  const changes = [...SOURCES_OF_ALL, ...paths.filter((path) => !isTestCode(path))].map((path) => {
    const stats = statSync(join(ROOT, path), { throwIfNoEntry: false });
    // A folder changes with every test that is added to it.
    return stats?.isFile() ? `${path} ${stats.mtimeMs}` : '';
  });
  return fingerprint(...changes);
}

if (process.argv[1] === import.meta.filename) {
  const named = process.argv.slice(2);
  if (!(await build(named.length > 0 ? named : undefined))) process.exit(1);
}
