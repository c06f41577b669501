// `node scripts/build.js [target…]` builds the named targets, or all of them.

import { copyFile } from 'node:fs/promises';
import { build } from 'esbuild';
import { bundleForNode } from './bundle.js';

const TARGETS = {
  app: () => bundleForNode({ entryPoints: ['app/main.ts'], outfile: 'dist/main.js' }),
  worker: () => bundleForNode({ entryPoints: ['worker/*.worker.ts'], outdir: 'dist/worker' }),
  page: () => build({ entryPoints: ['platform/page/main.ts'], outfile: 'dist/bridge.js', bundle: true }),
  // The scripts that diagram and JSX artifacts load.
  vendor: async () => {
    await build({ entryPoints: ['ui/vendor/*.ts'], outdir: 'resources/vendor', bundle: true, minify: true });
    await copyFile(new URL(import.meta.resolve('mermaid/dist/mermaid.min.js')), 'resources/vendor/mermaid.js');
  },
  ui: async () => (await import('vite')).build({ configFile: 'ui/vite.config.ts', logLevel: 'warn' }),
};

const named = process.argv.slice(2);
await Promise.all((named.length > 0 ? named : Object.keys(TARGETS)).map((name) => TARGETS[name]()));
