// Keeps the list of plugins in step with the plugins folder. What a plugin brings is read by those who subscribe:
// the loaders of skills and slash commands, and the MCP manager.

import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { type LoadedPlugin, type Off, plugins } from '#bridge';
import { perRun } from '#platform';
import { copyMissingTree, push, resourcePath, userDataPath, watchFolder } from '#services/base';
import { namesIn, subfoldersOf } from '../folders';
import { readEnabledState, storeEnabled } from './enabled-state';
import { LOG_TAG, loadPlugin } from './plugin-folder';

const WRITE_STABLE_MS = 200;
/** Copying one plugin is many events, and every scan makes all subscribers read their files again. */
const GATHER_EVENTS_MS = 100;

const loader = perRun(() => ({
  registry: new Map<string, LoadedPlugin>(),
  changeListeners: new Set<() => void>(),
  root: undefined as string | undefined,
  stopWatching: undefined as Off | undefined,
  comingScan: undefined as NodeJS.Timeout | undefined,
}));

export const shippedPluginsPath = (...segments: string[]) => resourcePath('plugins', ...segments);

export function initializePluginLoader(): void {
  const state = loader();
  if (state.stopWatching) return;
  const root = getPluginsRoot();
  scanAll();
  state.stopWatching = watchFolder(root, {
    logTag: LOG_TAG,
    stableMs: WRITE_STABLE_MS,
    depth: 2,
    onReady: () => console.log(`${LOG_TAG} watching ${root} (${state.registry.size} plugins loaded)`),
    onChange() {
      state.comingScan ??= setTimeout(rescanPlugins, GATHER_EVENTS_MS);
    },
  });
  // The skill loader has started already.
  notifyChangeListeners();
}

export function shutdownPluginLoader(): void {
  const state = loader();
  state.stopWatching?.();
  clearTimeout(state.comingScan);
  state.registry.clear();
  state.root = state.stopWatching = state.comingScan = undefined;
}

/** The first call installs what is missing of the shipped plugins, except those that the user removed. */
export function getPluginsRoot(): string {
  const state = loader();
  state.root ??= ensurePluginsRoot();
  return state.root;
}

function ensurePluginsRoot(): string {
  const root = userDataPath('plugins');
  mkdirSync(root, { recursive: true });
  const enabledState = readEnabledState([]);
  for (const id of namesIn(shippedPluginsPath())) {
    const wasRemoved = enabledState.get(id) === false && !existsSync(join(root, id));
    if (!wasRemoved) copyMissingTree(shippedPluginsPath(id), join(root, id), LOG_TAG);
  }
  return root;
}

export function subscribeToPluginChanges(listener: () => void): Off {
  const { changeListeners } = loader();
  changeListeners.add(listener);
  return () => void changeListeners.delete(listener);
}

export function enabledPluginRoots(): { pluginId: string; rootPath: string }[] {
  return [...loader().registry.values()]
    .filter(({ enabled }) => enabled)
    .map(({ manifest, rootPath }) => ({ pluginId: manifest.id, rootPath }));
}

/** By name. */
export function listPlugins(): LoadedPlugin[] {
  return [...loader().registry.values()].sort((a, b) => a.manifest.name.localeCompare(b.manifest.name));
}

export function getPlugin(id: string): LoadedPlugin | undefined {
  return loader().registry.get(id);
}

/** False when there is no such plugin. Throws, and changes nothing, when the choice cannot be stored. */
export function setPluginEnabled(id: string, enabled: boolean): boolean {
  const plugin = getPlugin(id);
  if (!plugin) return false;
  if (plugin.enabled === enabled) return true;
  storeEnabled(id, enabled, listPlugins());
  loader().registry.set(id, { ...plugin, enabled });
  broadcastChange();
  return true;
}

/** False when there is no such plugin, or its folder will not go. */
export function removePlugin(id: string): boolean {
  const plugin = getPlugin(id);
  if (!plugin) return false;
  // Stored first, because this is the step that can be undone.
  storeEnabled(id, existsSync(shippedPluginsPath(id)) ? false : undefined, listPlugins());
  try {
    rmSync(plugin.rootPath, { recursive: true, force: true });
  } catch (error) {
    console.error(`${LOG_TAG} failed to remove plugin dir`, plugin.rootPath, error);
    storeEnabled(id, plugin.enabled, listPlugins());
    return false;
  }
  rescanPlugins();
  return true;
}

/** For whoever has changed the plugins folder, and must not answer before the lists show it. */
export function rescanPlugins(): void {
  clearTimeout(loader().comingScan);
  loader().comingScan = undefined;
  scanAll();
  broadcastChange();
}

function scanAll(): void {
  const enabledState = readEnabledState(listPlugins());
  const found = subfoldersOf(getPluginsRoot()).flatMap((folder) => loadPlugin(folder, enabledState) ?? []);
  loader().registry = new Map(found.map((plugin) => [plugin.manifest.id, plugin]));
}

function broadcastChange(): void {
  notifyChangeListeners();
  push(plugins.onChanged, listPlugins());
}

function notifyChangeListeners(): void {
  for (const listener of loader().changeListeners) {
    try {
      listener();
    } catch (error) {
      console.error(`${LOG_TAG} listener error:`, error);
    }
  }
}
