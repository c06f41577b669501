// Compiles the targets that build.js names. Nothing is written until all of them have compiled, and then each file
// is replaced in one step, so a program that starts or runs meanwhile never meets half of one.

import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { compile, compileForNode } from './bundle.js';
import { writeWhole } from './steps.js';

/** The page and the program, and where the pieces lie that they load, some of them only when they need them. */
const PIECES_OF = { [resolve('dist/ui/index.html')]: 'dist/ui/assets', [resolve('dist/main.js')]: 'dist/pieces' };
const KEEP_OLD_PIECES_MS = 24 * 60 * 60_000;

const TARGETS = {
  app: () =>
    compileForNode({
      entryPoints: ['app/main.ts'],
      outdir: 'dist',
      // What is imported on demand stays out of the start. A CommonJS package then has only its default export.
      splitting: true,
      chunkNames: 'pieces/[name]-[hash]',
    }),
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

/** What is running still loads the pieces of its own build, so those of the last build and the day before it stay. */
function removeOldPieces() {
  for (const [entry, folder] of Object.entries(PIECES_OF)) {
    if (!existsSync(entry) || !existsSync(folder)) continue;
    const oldest = statSync(entry).mtimeMs - KEEP_OLD_PIECES_MS;
    for (const path of readdirSync(folder).map((name) => join(folder, name))) {
      if (statSync(path).mtimeMs < oldest) rmSync(path);
    }
  }
}

try {
  const files = (await Promise.all(process.argv.slice(2).map((name) => TARGETS[name]()))).flat();
  removeOldPieces();
  // The page and the program come last, when all that they name is there.
  const isEntry = ({ path }) => resolve(path) in PIECES_OF;
  files.sort((a, b) => isEntry(a) - isEntry(b));
  for (const { path, contents } of files) writeWhole(path, contents);
} catch (error) {
  console.error(error.message);
  process.exit(1);
}
