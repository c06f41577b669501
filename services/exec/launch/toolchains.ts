// The home folder is hidden from the Linux sandbox, but many developers keep their compilers there. This file
// lists what the programs on the PATH need. It names what is shown, never what is hidden: the folder of a
// toolchain also holds its tokens (etc/npmrc, credentials.toml, pip.conf), and those stay out by not being named.

import { type Dirent, existsSync, readdirSync, type Stats, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { pathEntries } from '../sandbox/find-on-path';
import { SYSTEM_FOLDERS } from '../sandbox/linux';
import type { Mount } from '../sandbox/request';
import { followLinks, liesIn, linkTarget } from './links';

/** What stands beside the `bin` folder of an installation. */
const SUPPORT = ['lib', 'lib64', 'libexec', 'include', 'share', 'pyvenv.cfg'];
/** What a version manager keeps beside its `shims` folder, apart from the versions. */
const MANAGER_SUPPORT = ['bin', 'plugins', 'version', 'pyenv.d', 'rbenv.d', 'nodenv.d', '../.tool-versions'];
/** What else an installation needs when its `bin` folder holds this program. */
const SUPPORT_BY_PROGRAM = {
  rustup: ['../.rustup/toolchains', '../.rustup/settings.toml'],
  gofmt: ['src', 'pkg', 'go.env', 'VERSION'],
  javac: ['conf/security', 'jmods', 'release'],
  volta: ['tools'],
};
/** Every mount slows the start of every command, and a large distribution has hundreds of programs. */
const MAX_SINGLE_PROGRAMS = 100;

export function toolchainMounts(home: string, writable: string[]): Mount[] {
  const mounts: Mount[] = [];
  const visited = new Set<string>();
  const realHome = followLinks(home);
  const targets = new Map<string, string | null>();
  const follow = (path: string) => followLinks(path, writable, readLink);
  const isVisible = (realPath: string) => liesIn([...writable, ...SYSTEM_FOLDERS], realPath);

  /** The ways to all these programs have most of their folders in common. */
  function readLink(path: string): string | null {
    if (!targets.has(path)) targets.set(path, linkTarget(path));
    return targets.get(path) ?? null;
  }

  function showProgramFolder(folder: string): void {
    if (visited.has(folder)) return;
    visited.add(folder);
    const real = follow(folder);
    if (isVisible(real) || real === realHome) return;

    const { links, programs, others } = sortEntries(folder);
    if (others.length === 0 || programs.length > MAX_SINGLE_PROGRAMS) {
      mounts.push({ kind: 'read-only', path: folder });
      for (const path of others) mounts.push({ kind: statOf(path)?.isDirectory() ? 'scratch' : 'hidden', path });
    } else {
      for (const path of programs) mounts.push({ kind: 'read-only', path });
    }
    for (const link of links) showLinkedProgram(link);

    const parent = dirname(folder);
    if (follow(parent) === realHome) return;
    if (basename(folder) === 'bin') showInstallation(parent);
    if (basename(folder) === 'shims') showVersionManager(parent);
  }

  function showLinkedProgram(link: string): void {
    const target = follow(link);
    if (!isVisible(target) && !isProgram(target)) return;
    // Where the link's folder is shown whole the link stays as it is, and its first step must exist too.
    const firstStep = resolve(dirname(link), linkTarget(link) ?? '');
    for (const path of [link, firstStep]) if (path !== target) mounts.push({ kind: 'link', path, target });
    if (isVisible(target)) return;

    const packages = target.match(/^.*?\/node_modules(?=\/)/)?.[0];
    mounts.push({ kind: 'read-only', path: packages ?? target });
    if (!packages && basename(dirname(target)) === 'bin') showProgramFolder(dirname(target));
  }

  function showInstallation(prefix: string): void {
    // ~/.local/share is no part of an installation: every application keeps its data there, key rings included.
    const isLocal = follow(prefix) === follow(join(home, '.local'));
    showParts(prefix, isLocal ? ['lib', 'lib64', 'libexec', 'include'] : SUPPORT);
    for (const [program, parts] of Object.entries(SUPPORT_BY_PROGRAM)) {
      if (existsSync(join(prefix, 'bin', program))) showParts(prefix, parts);
    }
  }

  function showVersionManager(root: string): void {
    showInstallation(root);
    showParts(root, MANAGER_SUPPORT);
    const versions = [...childrenOf(join(root, 'versions')), ...childrenOf(join(root, 'installs')).flatMap(childrenOf)];
    for (const version of versions.filter((path) => liesIn([follow(root)], follow(path)))) {
      showParts(version, ['bin']);
      showInstallation(version);
    }
  }

  /** A part that is a link could lead anywhere, so it is left out. */
  function showParts(folder: string, parts: string[]): void {
    const realFolder = follow(folder);
    for (const part of parts) {
      const [path, real] = [join(folder, part), join(realFolder, part)];
      if (!existsSync(path) || isVisible(real)) continue;
      // The way to the folder is known by now, so a part directly in it needs only one look.
      const isLinked = part.includes('/') ? follow(path) !== real : linkTarget(real) !== null;
      if (!isLinked) mounts.push({ kind: 'read-only', path });
    }
  }

  for (const entry of pathEntries().filter(isAbsolute)) {
    const folder = resolve(entry);
    if (liesIn([home], folder) || liesIn([realHome], follow(folder))) showProgramFolder(folder);
  }
  return mounts;
}

function sortEntries(folder: string): Record<'links' | 'programs' | 'others', string[]> {
  const sorted: ReturnType<typeof sortEntries> = { links: [], programs: [], others: [] };
  for (const entry of entriesOf(folder)) {
    const path = `${folder}/${entry.name}`;
    if (entry.isSymbolicLink()) sorted.links.push(path);
    else sorted[isProgram(path) ? 'programs' : 'others'].push(path);
  }
  return sorted;
}

function childrenOf(folder: string): string[] {
  return entriesOf(folder).map(({ name }) => join(folder, name));
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

function isProgram(path: string): boolean {
  const stats = statOf(path);
  return stats?.isFile() === true && (stats.mode & 0o111) !== 0;
}

function statOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}
