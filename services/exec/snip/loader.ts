// Keeps the filters in memory and in step with the user's filter folder.

import { mkdirSync } from 'node:fs';
import { join, sep } from 'node:path';
import { type FilterReloadResult, type Off, type SnipFilterListing, type SnipFilterSource, snip } from '#bridge';
import { perRun } from '#platform';
import { copyMissingTree, type FolderChange, push, resourcePath, userDataPath, watchFolder } from '#services/base';
import { discoverFiles, isYamlFile, readFilterFile } from './filter-files';
import type { SnipFilter } from './format';

interface LoadedSnipFilter {
  filter: SnipFilter;
  source: SnipFilterSource;
  path: string;
}

const LOG_TAG = '[snip-loader]';
const BUILT_IN_FOLDER = 'built-in';
const WRITE_STABLE_MS = 200;

interface LoaderState {
  /** In load order, which decides between filters that fit the same command. A path is in one table at most. */
  filtersByPath: Map<string, LoadedSnipFilter>;
  /**
   * The message for each file that could not be read as a filter. The next successful load of that
   * path removes it.
   */
  errorsByPath: Map<string, string>;
  /**
   * Set by getUserFilterDir and cleared on shutdown, so the folder is created and filled again
   * only after a shutdown.
   */
  userDir?: string;
  stopWatching?: Off;
}

const loader = perRun<LoaderState>(() => ({ filtersByPath: new Map(), errorsByPath: new Map() }));

/**
 * Loads what is there, then follows changes. Unlike a reload it sends no change message.
 */
export function initializeFilterLoader(): void {
  const state = loader();
  // Keeps a repeated call from starting a second watcher and losing the function that stops the
  // first.
  if (state.userDir) return;
  // Has to come before the scan, since it puts the built-in files where discoverFiles looks for
  // them.
  const folder = getUserFilterDir();
  // A failed scan is only logged, and the watcher still starts, so later changes can be loaded.
  try {
    for (const path of discoverFiles(folder)) loadOne(path);
  } catch (error) {
    console.error(`${LOG_TAG} initial scan failed`, error);
  }
  state.stopWatching = watchFolder(folder, {
    logTag: LOG_TAG,
    stableMs: WRITE_STABLE_MS,
    onReady: () =>
      console.log(
        `${LOG_TAG} watching ${folder} (${state.filtersByPath.size} loaded, ${state.errorsByPath.size} errors)`,
      ),
    onChange: followChange,
  });
}

export function shutdownFilterLoader(): void {
  const state = loader();
  state.stopWatching?.();
  state.stopWatching = undefined;
  state.userDir = undefined;
  unloadAll();
}

export function reloadAllFilters(): FilterReloadResult {
  initializeFilterLoader();
  // Listed before the tables are emptied: if this throws, the filters in use stay.
  const paths = discoverFiles(getUserFilterDir());
  // Drops files that are gone and brings back the discovery order, which single changes may have
  // altered.
  unloadAll();
  for (const path of paths) loadOne(path);
  push(snip.onFiltersChanged);
  const { filtersByPath, errorsByPath } = loader();
  return { loaded: filtersByPath.size, errors: [...errorsByPath].map(([path, message]) => ({ path, message })) };
}

/** On first use, creates the folder and installs the built-in filters that it lacks. */
export function getUserFilterDir(): string {
  const state = loader();
  if (!state.userDir) {
    state.userDir = userDataPath('snip', 'filters');
    mkdirSync(state.userDir, { recursive: true });
    copyMissingTree(resourcePath('snip-filters'), join(state.userDir, BUILT_IN_FOLDER), LOG_TAG);
  }
  return state.userDir;
}

/** The user's filters, then the built-in ones that they do not override. */
export function listActiveFilters(): SnipFilter[] {
  const userFilters = userFiltersByName();
  // User files X, Y, X with built-in Y and Z give X as last defined, the user's Y, then Z.
  return [...userFilters.values(), ...filtersFrom('built-in').filter(({ name }) => !userFilters.has(name))];
}

export function listAllFilters(): SnipFilterListing[] {
  const userFilters = userFiltersByName();
  // Goes by path, so files that share a name get a row each, overridden ones included.
  return [...loader().filtersByPath.values()]
    .map(({ filter: { name, description }, source, path }) => {
      return { name, description, source, path, overriddenByUser: source === 'built-in' && userFilters.has(name) };
    })
    .sort((a, b) => a.name.localeCompare(b.name) || a.source.localeCompare(b.source));
}

/** Of several with one name, the first gives the position and the last the definition. */
function userFiltersByName(): Map<string, SnipFilter> {
  return new Map(filtersFrom('user').map((filter) => [filter.name, filter]));
}

function filtersFrom(source: SnipFilterSource): SnipFilter[] {
  return [...loader().filtersByPath.values()].filter((loaded) => loaded.source === source).map(({ filter }) => filter);
}

function followChange(change: FolderChange, path: string): void {
  // Folder events carry no filter, and other files, such as an editor's temporary ones, must not
  // end up as errors.
  if (change === 'addDir' || change === 'unlinkDir' || !isYamlFile(path)) return;
  if (change === 'unlink') unloadOne(path);
  else loadOne(path);
  // Sent after a failed load too, because that can remove a filter.
  push(snip.onFiltersChanged);
}

/**
 * Moves the path into the table that fits the outcome and out of the other, which keeps it in one
 * at most.
 */
function loadOne(path: string): void {
  const { filtersByPath, errorsByPath } = loader();
  const file = readFilterFile(path);
  if (file.ok) {
    errorsByPath.delete(path);
    // Setting a path that is already present keeps its place in the Map, so a plain edit does not
    // change the order.
    filtersByPath.set(path, { filter: file.filter, source: classifyPath(path), path });
  } else {
    // The place is lost along with the filter: a file that is broken and then mended goes to the
    // end until the next reload.
    filtersByPath.delete(path);
    errorsByPath.set(path, file.error);
  }
}

/**
 * The path may be in either table, and deleting an absent key does nothing.
 */
function unloadOne(path: string): void {
  loader().filtersByPath.delete(path);
  loader().errorsByPath.delete(path);
}

function unloadAll(): void {
  loader().filtersByPath.clear();
  loader().errorsByPath.clear();
}

function classifyPath(path: string): SnipFilterSource {
  // The separator matters: without it, a user's file named `built-in-not.YML` beside the folder
  // would count as built-in.
  return path.startsWith(join(getUserFilterDir(), BUILT_IN_FOLDER) + sep) ? 'built-in' : 'user';
}
