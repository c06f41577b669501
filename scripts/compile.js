// Compiles the targets that build.js names. Nothing is written until all of them have compiled, and then each file
// is replaced in one step, so a program that starts or runs meanwhile never meets half of one.

import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { compile, compileForNode } from './bundle.js';
import { writeWhole } from './steps.js';

const PAGE = join('dist', 'ui', 'index.html');
const ASSETS = join('dist', 'ui', 'assets');
const KEEP_OLD_ASSETS_MS = 24 * 60 * 60_000;

const TARGETS = {
  app: () => compileForNode({ entryPoints: ['app/main.ts'], outfile: 'dist/main.js' }),
  worker: () => compileForNode({ entryPoints: ['worker/*.worker.ts'], outdir: 'dist/worker' }),
  page: () => compile({ entryPoints: ['platform/page/main.ts'], outfile: 'dist/bridge.js' }),
  // The scripts that diagram and JSX artifacts load.
  vendor: async () => [
    ...(await compile({ entryPoints: ['ui/vendor/*.ts'], outdir: 'resources/vendor', minify: true })),
    {
      path: 'resources/vendor/mermaid.js',
      contents: readFileSync(new URL(import.meta.resolve('mermaid/dist/mermaid.min.js'))),
    },
  ],
  ui: async () => {
    const { build } = await import('vite');
    const { output } = await build({ configFile: 'ui/vite.config.ts', build: { write: false } });
    return output.map(({ fileName, code, source }) => ({ path: join('dist/ui', fileName), contents: code ?? source }));
  },
};

/** An open page still loads the pieces of its own build, so those of the last build and the day before it stay. */
function removeOldAssets() {
  if (!existsSync(PAGE) || !existsSync(ASSETS)) return;
  const oldest = statSync(PAGE).mtimeMs - KEEP_OLD_ASSETS_MS;
  for (const path of readdirSync(ASSETS).map((name) => join(ASSETS, name))) {
    if (statSync(path).mtimeMs < oldest) rmSync(path);
  }
}

try {
  const files = (await Promise.all(process.argv.slice(2).map((name) => TARGETS[name]()))).flat();
  removeOldAssets();
  // The page comes last, when all that it names is there.
  files.sort((a, b) => Number(a.path === PAGE) - Number(b.path === PAGE));
  for (const { path, contents } of files) writeWhole(path, contents);
} catch (error) {
  console.error(error.message);
  process.exit(1);
}
