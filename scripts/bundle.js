import { build } from 'esbuild';
import { writeWhole } from './steps.js';

/** Packages that load files from their own folder. All others are bundled, which makes the start quicker. */
const UNBUNDLED = [
  'better-sqlite3-multiple-ciphers',
  'sqlite-vec',
  'node-pty',
  '@napi-rs/keyring',
  'clipboardy',
  'quickjs-emscripten',
  'onnxruntime-node',
  'x11',
  'dbus-native',
];

/**
 * Bundles code, and answers the files without writing them.
 * @param {import('esbuild').BuildOptions} options the entry points and where they go
 */
export async function compile(options) {
  return (await build({ bundle: true, ...options, write: false })).outputFiles;
}

/**
 * The same for Node. The output must lie below the repository, where the unbundled packages are found.
 * @param {import('esbuild').BuildOptions} options
 */
export function compileForNode(options) {
  return compile({
    platform: 'node',
    target: 'node20',
    format: 'esm',
    sourcemap: true,
    external: UNBUNDLED,
    banner: {
      js: "import { createRequire as $require } from 'node:module'; const require = $require(import.meta.url);",
    },
    ...options,
  });
}

/**
 * Compiles for Node and writes the files.
 * @param {import('esbuild').BuildOptions} options
 */
export async function bundleForNode(options) {
  for (const { path, contents } of await compileForNode(options)) writeWhole(path, contents);
}
