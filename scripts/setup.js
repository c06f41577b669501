// Installs what is missing and builds what is stale. With `--back-end`, only what a run without windows needs.

import { build } from './build.js';
import { install } from './install.js';
import { installSystemPackages, TO_RUN } from './system-packages.js';

const backEndOnly = process.argv.includes('--back-end');

if (!backEndOnly) await installSystemPackages(TO_RUN);
if (!((await install()) && (await build(backEndOnly ? ['app', 'worker'] : undefined)))) process.exit(1);
