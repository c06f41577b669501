import { build } from 'esbuild';

/** Packages that load a binary from their own folder. All others are bundled, which makes the start quicker. */
const UNBUNDLED = ['better-sqlite3-multiple-ciphers', 'sqlite-vec', 'node-pty', '@napi-rs/keyring', 'clipboardy'];

/**
 * Bundles code for Node. The output must lie below the repository, where the unbundled packages are found.
 * @param {import('esbuild').BuildOptions} options the entry points and where they go
 */
export function bundleForNode(options) {
  return build({
    bundle: true,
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
