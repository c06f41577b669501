import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { SYSTEM_FOLDERS } from '../sandbox/linux';
import type { Mount } from '../sandbox/request';
import { followLinks, liesIn, linkTarget } from './links';
import { toolchainMounts } from './toolchains';

const RESOLVER_FILE = '/etc/resolv.conf';
/** In the home folder. Package managers fail unless they can write there, so each command gets them empty. */
const PACKAGE_CACHES = ['.npm', '.cache', '.m2', '.cargo/git', '.cargo/registry'];

/** What ordinary work needs in the Linux sandbox, beyond the system folders and the `writable` ones. */
export function linuxMounts(writable: string[]): Mount[] {
  const home = resolve(homedir());
  const caches = PACKAGE_CACHES.map((name): Mount => ({ kind: 'scratch', path: join(home, name) }));
  const shown = [...gitConfigMounts(home, writable), ...resolverMounts(), ...toolchainMounts(home, writable)];
  const present = [...SYSTEM_FOLDERS, ...writable];
  return [...caches, ...withoutCovered(shown)].filter(({ path }) => !liesIn(present, path));
}

/** Single files, because git keeps its stored passwords in the same folders. */
function gitConfigMounts(home: string, writable: string[]): Mount[] {
  const folder = resolve(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'git');
  const files = [join(home, '.gitconfig'), ...['config', 'ignore', 'attributes'].map((name) => join(folder, name))];
  return files
    .filter((path) => existsSync(path))
    .map((path) => {
      const target = followLinks(path, writable);
      return liesIn(writable, target) ? { kind: 'link', path, target } : { kind: 'read-only', path };
    });
}

function resolverMounts(): Mount[] {
  const firstStep = linkTarget(RESOLVER_FILE);
  if (firstStep === null) return [];
  return [resolve('/etc', firstStep), followLinks(RESOLVER_FILE)].map((file) => ({
    kind: 'read-only',
    // A resolver replaces its file when the network changes, so its own folder is better; a shared one is not.
    path: /^\/run\/.+\//.test(file) ? dirname(file) : file,
  }));
}

/** Nothing can be made inside a read-only folder, and nothing need be: only what covers a part of it stays. */
function withoutCovered(mounts: Mount[]): Mount[] {
  const covers = mounts.filter(({ kind }) => kind === 'hidden' || kind === 'scratch');
  const shown = new Map(mounts.filter((mount) => !covers.includes(mount)).map((mount) => [mount.path, mount]));
  const isShown = (path: string): boolean => shown.has(path) || (path !== '/' && isShown(dirname(path)));
  return [...[...shown.values()].filter(({ path }) => !isShown(dirname(path))), ...covers];
}
