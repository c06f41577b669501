/*
 * Connects the plugin calls of the bridge to the loader and the installers. Arguments that need it
 * are checked here first, and the installers' ids are wrapped as `{ id }`. The loader reports an
 * unknown plugin by undefined or false, which is turned into an error here, so that the caller
 * sees a rejected call.
 */
import { plugins } from '#bridge';
import { desktop } from '#platform';
import { handle, isRecord, requiredText } from '#services/base';
import { bundledPluginsNotInstalled, installBundled, installFromDirectory, installFromManifest } from './install';
import { getPlugin, listPlugins, removePlugin, setPluginEnabled } from './loader';

export function registerPluginsHandlers(): void {
  handle(plugins.list, listPlugins);
  handle(plugins.get, (id) => getPlugin(id) ?? pluginNotFound(id));
  handle(plugins.enable, (id) => switchPlugin(id, true));
  handle(plugins.disable, (id) => switchPlugin(id, false));
  // `removePlugin` answers false both for an unknown id and for a folder that could not be
  // deleted, hence the wording that covers both.
  handle(plugins.remove, (id) => {
    if (!removePlugin(id)) throw new Error(`Plugin not found or could not be removed: ${id}`);
  });
  handle(plugins.installFromDirectory, (srcPath) => ({ id: installFromDirectory(requiredText(srcPath, 'srcPath')) }));
  handle(plugins.installFromUrl, (_url) => {
    throw new Error('URL install is not yet available. Use "From directory" or "Paste manifest" instead.');
  });
  // `files` goes on unchecked, because `installFromManifest` checks it before it writes.
  handle(plugins.installFromManifest, (manifest, files?) => {
    if (!isRecord(manifest)) throw new Error('Manifest object is required');
    return { id: installFromManifest(manifest, files) };
  });
  handle(plugins.listBundledAvailable, bundledPluginsNotInstalled);
  handle(plugins.installBundled, (id) => ({ id: installBundled(id) }));
  handle(plugins.pickDirectory, () => desktop().dialogs.openFolder({ title: 'Select plugin directory' }));
}

/**
 * Switching a plugin to the state it already has counts as success.
 */
function switchPlugin(id: string, enabled: boolean): void {
  if (!setPluginEnabled(id, enabled)) pluginNotFound(id);
}

/**
 * The return type `never` lets this stand after `??` without widening the result to undefined.
 */
export function pluginNotFound(id: string): never {
  throw new Error(`Plugin not found: ${id}`);
}
