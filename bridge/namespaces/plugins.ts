/*
 * Lists, switches, removes and installs plugins. The four install routes, from a directory, a
 * manifest, a URL or the bundled set, all answer with the plugin's id, and onChanged delivers a
 * full list of loaded plugins.
 */
import { event, request } from '../declare';
import type { Fields } from '../records/common';
import type { LoadedPlugin, PluginManifest } from '../records/plugins';

/**
 * pickDirectory can answer null, so check it before passing the path to installFromDirectory.
 * enable, disable and remove return no plugin data.
 */
export const plugins = {
  list: request<[], LoadedPlugin[]>('plugins:list', 0),
  get: request<[id: string], LoadedPlugin>('plugins:get', 1),
  enable: request<[id: string], null>('plugins:enable', 1),
  disable: request<[id: string], null>('plugins:disable', 1),
  remove: request<[id: string], null>('plugins:remove', 1),
  installFromDirectory: request<[srcPath: string], { id: string }>('plugins:installFromDirectory', 1),
  installFromManifest: request<[manifest: Fields, files?: unknown], { id: string }>('plugins:installFromManifest', 2),
  installFromUrl: request<[url: string], { id: string }>('plugins:installFromUrl', 1),
  listBundledAvailable: request<[], PluginManifest[]>('plugins:listBundledAvailable', 0),
  installBundled: request<[id: string], { id: string }>('plugins:installBundled', 1),
  pickDirectory: request<[], string | null>('plugins:pickDirectory', 0),
  onChanged: event<LoadedPlugin[]>('plugins:changed'),
};
