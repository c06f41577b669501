// Installs what is missing and builds what is stale.

import { build } from './build.js';
import { install } from './install.js';

if (!((await install()) && (await build()))) process.exit(1);
