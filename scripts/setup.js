// Installs what is missing and builds what is stale. It runs before any package is there, so it imports none.

import { createHash } from 'node:crypto';
import { chmodSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT, run } from './run.js';
import { installSystemPackages, TO_COMPILE, TO_RUN } from './system-packages.js';

const SOURCE_FOLDERS = ['app', 'bridge', 'platform', 'scripts', 'services', 'ui', 'worker'];

installSystemPackages(TO_RUN);

// Compiled packages belong to one version of Node's binary interface.
const packages = fingerprint(process.versions.modules, readFileSync(join(ROOT, 'package-lock.json')));
unlessStamped('node_modules/.installed', packages, () => {
  console.log('Installing packages; compiling SQLite takes a minute or two…');
  installSystemPackages(TO_COMPILE);
  return run('npm', ['ci', '--include=dev'], { JOBS: 'max' });
});

// node-pty is published without the right to run this file, and then no terminal starts on macOS.
const spawnHelper = join(ROOT, `node_modules/node-pty/prebuilds/${process.platform}-${process.arch}/spawn-helper`);
if (existsSync(spawnHelper)) chmodSync(spawnHelper, 0o755);

unlessStamped('dist/.built', fingerprint(packages, ...sourceStamps()), () => {
  console.log('Building…');
  return run(process.execPath, ['scripts/build.js']);
});

function sourceStamps() {
  const paths = SOURCE_FOLDERS.flatMap((folder) =>
    readdirSync(join(ROOT, folder), { recursive: true }).map((path) => join(folder, path)),
  );
  return ['package.json', ...paths].map((path) => `${path} ${statSync(join(ROOT, path)).mtimeMs}`);
}

function fingerprint(...inputs) {
  return inputs.reduce((hash, input) => hash.update(input), createHash('sha256')).digest('hex');
}

function unlessStamped(file, stamp, step) {
  const path = join(ROOT, file);
  if (existsSync(path) && readFileSync(path, 'utf8') === stamp) return;
  if (!step()) process.exit(1);
  writeFileSync(path, stamp);
}
