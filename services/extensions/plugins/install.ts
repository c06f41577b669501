// The three ways in which a plugin is installed. Each answers its id, and throws what the user is to read.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { Fields, PluginManifest } from '#bridge';
import { isDirectorySafe, isRecord, trimmedText, writeFileAtomic } from '#services/base';
import { isWithin } from '#services/exec';
import { copyEntries, discard, listTree, subfoldersOf } from '../folders';
import { storeEnabled } from './enabled-state';
import { getPlugin, getPluginsRoot, listPlugins, rescanPlugins, shippedPluginsPath } from './loader';
import { isPluginId, MANIFEST_FILE, parseManifest } from './plugin-folder';

/**
 * Compares by manifest id, so a shipped plugin counts as installed whatever folder holds it.
 * Folders without a valid manifest are left out.
 */
export function bundledPluginsNotInstalled(): PluginManifest[] {
  return subfoldersOf(shippedPluginsPath())
    .flatMap((folder) => parseManifest(folder) ?? [])
    .filter(({ id }) => !getPlugin(id))
    .sort((a, b) => a.name.localeCompare(b.name));
}

export function installBundled(id: string): string {
  refuseInstalled(id);
  // The id is checked before it becomes part of a path: '../skills' is refused here although such
  // a folder may exist.
  if (!isPluginId(id) || !isDirectorySafe(shippedPluginsPath(id))) throw new Error(`No bundled plugin with id "${id}"`);
  // Its removal left it switched off.
  storeEnabled(id, undefined, listPlugins());
  return installCopy(id, shippedPluginsPath(id));
}

export function installFromDirectory(srcPath: string): string {
  if (!isDirectorySafe(srcPath)) throw new Error(`Not a directory: ${srcPath}`);
  // The id comes from the manifest and also names the target folder; the name of the source folder
  // plays no part.
  const id = parseManifest(srcPath)?.id;
  if (!id) throw new Error(`Missing or invalid plugin.json in ${srcPath}`);
  if (getPlugin(id)) throw new Error(`Plugin "${id}" already installed`);
  return installCopy(id, srcPath);
}

/** `files` maps paths inside the plugin to texts. Nothing is written before all of it has been checked. */
export function installFromManifest(manifest: Fields, files?: unknown): string {
  const { id } = manifest;
  if (!isPluginId(id)) throw new Error('Manifest id must be kebab-case (a-z, 0-9, -)');
  refuseInstalled(id);
  const manifestText = JSON.stringify(completeManifest(id, manifest), null, 2);
  // Runs before `install` creates the folder, so a refused file leaves nothing to clean up.
  const checked = checkFiles(files ?? {}, folderOf(id));
  return install(id, manifestText, () => {
    for (const { path, text } of checked) {
      // Fails when an earlier entry wrote a file where a folder is needed, as with 'a' followed by
      // 'a/b'. `install` then cleans up.
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, text);
    }
  });
}

/**
 * Builds the manifest from known keys, so any others are not stored. Empty or missing optional
 * values become undefined, which `JSON.stringify` leaves out.
 */
function completeManifest(id: string, manifest: Fields): Fields {
  function text(key: string): string {
    // Null and undefined count as absent and fall back to the defaults; a number such as 5 throws
    // instead of being converted.
    if (typeof (manifest[key] ?? '') !== 'string') throw new Error(`Manifest ${key} must be text`);
    return trimmedText(manifest[key]);
  }
  return {
    id,
    name: text('name') || id,
    description: text('description'),
    version: text('version') || '0.1.0',
    author: manifest.author || undefined,
    homepage: manifest.homepage || undefined,
    category: manifest.category || undefined,
    enabled: typeof manifest.enabled === 'boolean' ? manifest.enabled : undefined,
  };
}

/**
 * Returns absolute paths inside `folder`. Both '/skills/a.md' and 'skills\a.md' become
 * 'skills/a.md' below it.
 */
function checkFiles(files: unknown, folder: string): { path: string; text: string }[] {
  if (!isRecord(files)) throw new Error('Plugin files must be an object of paths and texts');
  return Object.entries(files).flatMap(([sent, text]) => {
    const relative = sent.replaceAll('\\', '/').replace(/^\/+/, '');
    if (relative.includes('..')) throw new Error(`Refusing to write parent-escape path: ${sent}`);
    const path = resolve(folder, relative);
    // '/' is stripped to '' and resolves to the folder itself, which cannot be written as a file.
    if (path === folder || !isWithin(folder, path)) throw new Error(`Path escapes plugin dir: ${sent}`);
    if (typeof text !== 'string') throw new Error(`File content must be text: ${sent}`);
    // A sent plugin.json is dropped without an error, since the manifest is made from the
    // `manifest` argument.
    return path === join(folder, MANIFEST_FILE) ? [] : { path, text };
  });
}

/**
 * The manifest is taken out of the copied entries and handed over as text, so that `install` can
 * write it last.
 */
function installCopy(id: string, source: string): string {
  const entries = listTree(source, source).filter(({ path }) => path !== MANIFEST_FILE);
  const manifestText = readFileSync(join(source, MANIFEST_FILE), 'utf8');
  return install(id, manifestText, () => copyEntries(source, folderOf(id), entries));
}

/** The manifest comes last: until it is there, the folder is no plugin. */
function install(id: string, manifestText: string, writeFiles: () => void): string {
  const folder = folderOf(id);
  // A folder may be named differently from the id in its manifest. If folder 'b' holds the plugin
  // 'chosen', installing 'b' passes the id check but would overwrite that plugin.
  const owner = listPlugins().find(({ rootPath }) => rootPath === folder);
  if (owner) throw new Error(`The folder "${id}" already holds the plugin "${owner.manifest.id}"`);
  // Must be asked before `mkdirSync`. A folder that was already there is kept on failure, because
  // its contents may not come from this installation.
  const isNew = !existsSync(folder);
  try {
    mkdirSync(folder, { recursive: true });
    writeFiles();
    writeFileAtomic(join(folder, MANIFEST_FILE), manifestText);
  } catch (error) {
    if (isNew) discard(folder);
    throw error;
  }
  // Done before the id is returned, so that the caller finds the plugin in the list at once.
  rescanPlugins();
  return id;
}

function refuseInstalled(id: string): void {
  if (getPlugin(id)) throw new Error(`Plugin "${id}" is already installed`);
}

const folderOf = (id: string) => join(getPluginsRoot(), id);
