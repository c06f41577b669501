// Installs what is missing. It runs before any package is there, so it imports none.

import { chmodSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT, run } from './run.js';
import { alone, fingerprint, readIfThere, showingLife, writeWhole } from './steps.js';
import { installSystemPackages, TO_COMPILE } from './system-packages.js';

const STAMP = join(ROOT, 'node_modules/.installed');
/** Compiled packages belong to one version of Node's binary interface. */
const BINARY_INTERFACE = process.versions.modules;
const NODE_FOLDER = join(process.execPath, '../..');

/** Answers whether everything is there. */
export async function install() {
  const wanted = `${BINARY_INTERFACE} ${fingerprint(readIfThere(join(ROOT, 'package-lock.json')))}`;
  return alone('installation', async () => {
    const installed = readIfThere(STAMP);
    if (installed === wanted) return true;
    await installSystemPackages(TO_COMPILE);
    if (!(await showingLife('installing', () => installPackages(installed)))) return false;
    allowSpawnHelper();
    writeWhole(STAMP, wanted);
    return true;
  });
}

/** `npm ci` empties node_modules, so it is only for the first time: later, others may be using the packages. */
async function installPackages(installed) {
  const npm = (...args) => run('npm', [...args, '--include=dev'], { JOBS: 'max', ...ownHeaders() });
  if (!installed) {
    console.log('Installing packages; compiling SQLite takes a minute or two…');
    return npm('ci');
  }
  console.log('Installing the packages that have changed…');
  return (await npm('install', '--no-save')) && (installed.startsWith(`${BINARY_INTERFACE} `) || npm('rebuild'));
}

/** Most installations of Node bring the headers for compiling. Those are sure to match, and save a download. */
function ownHeaders() {
  return existsSync(join(NODE_FOLDER, 'include/node/node.h')) && { npm_config_nodedir: NODE_FOLDER };
}

/** node-pty is published without the right to run this file, and then no terminal starts on macOS. */
function allowSpawnHelper() {
  const spawnHelper = join(ROOT, `node_modules/node-pty/prebuilds/${process.platform}-${process.arch}/spawn-helper`);
  if (existsSync(spawnHelper)) chmodSync(spawnHelper, 0o755);
}
