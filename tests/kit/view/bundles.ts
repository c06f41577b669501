import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from '../../../scripts/build.js';
import { bundleForNode } from '../../../scripts/bundle.js';
import { run } from '../../../scripts/run.js';
import { buildOnce } from '../../../scripts/test-builds.js';
import { REPOSITORY } from '../fakes/desktop';

/**
 * Answers the path of the back end's bundle. A view's test must not fail for a half-written file in some domain,
 * so the last bundle serves until that compiles again. The whole `npm test` does fail for it, at its build.
 */
export async function bundleEntry(): Promise<string> {
  const outfile = join(REPOSITORY, 'dist', 'test', 'view-back-end.js');
  const source = join(import.meta.dirname, 'entry.ts');
  try {
    await buildOnce(source, () => bundleForNode({ entryPoints: [source], outfile, sourcemap: false }));
  } catch (error) {
    if (!existsSync(outfile)) throw error;
    process.stderr.write('The back end does not compile. THIS TEST RUNS AGAINST ITS LAST BUILD.\n');
  }
  return outfile;
}

/** A folder for the program to serve from: the repository with the real interface, or one that has `page` instead. */
export async function installFolderFor(page?: URL): Promise<string> {
  if (page) return buildOnce(page.href, (folder) => buildPage(page, folder));
  await buildOnce('interface', () => buildOrFail(['page', 'vendor', 'ui']));
  return REPOSITORY;
}

async function buildOrFail(targets: string[]): Promise<void> {
  if (!(await build(targets))) throw new Error('The program cannot be built; the reason is printed above');
}

async function buildPage(page: URL, folder: string): Promise<void> {
  await buildOrFail(['page', 'vendor']);
  mkdirSync(join(folder, 'dist'));
  for (const name of ['bridge.js', 'worker']) symlinkSync(join(REPOSITORY, 'dist', name), join(folder, 'dist', name));
  writeFileSync(join(folder, 'index.html'), htmlAround(fileURLToPath(page)));
  const vite = ['node_modules/vite/bin/vite.js', 'build', folder, '--config=ui/vite.config.ts', '--outDir=dist/ui'];
  // The React that ships, with names that a stack trace can show.
  const built = await run(process.execPath, [...vite, '--minify=false'], { NODE_ENV: 'production' });
  if (!built) throw new Error(`${page} cannot be built; the reason is printed above`);
}

/** Vite moves the script into a file, as the content policy demands. */
function htmlAround(script: string): string {
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <title>Oskavel</title>
    <link rel="icon" href="/icon.png" vite-ignore />
    <script type="module">
      import * as exported from ${JSON.stringify(script)};
      window.testPage = exported;
    </script>
  </head>
  <body><div id="root"></div></body>
</html>`;
}
