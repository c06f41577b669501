#!/usr/bin/env node
// `oskavel run --conv <id> [--json]` adds one reply to a stored task, and `--automation <id>` runs an automation.

import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

// Standard output is kept for the result, so the set-up and whatever it starts print to standard error.
const setup = spawnSync(process.execPath, [join(import.meta.dirname, '../scripts/setup.js'), '--back-end'], {
  stdio: ['ignore', process.stderr, process.stderr],
});
if (setup.error) console.error(setup.error.message);
if (setup.status !== 0) process.exit(1);

// In this same process, so that ending the launcher ends the run.
process.argv.splice(2, 0, '--oskavel-headless');
await import(new URL('../dist/main.js', import.meta.url).href);
