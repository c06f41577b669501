import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const plugins = {
  list: unbuiltRequest<[]>('plugins:list', 0),
  get: unbuiltRequest<[id: string]>('plugins:get', 1),
  enable: unbuiltRequest<[id: string]>('plugins:enable', 1),
  disable: unbuiltRequest<[id: string]>('plugins:disable', 1),
  remove: unbuiltRequest<[id: string]>('plugins:remove', 1),
  installFromDirectory: unbuiltRequest<[srcPath: string]>('plugins:installFromDirectory', 1),
  installFromManifest: unbuiltRequest<[manifest: Fields, files?: Record<string, string>]>(
    'plugins:installFromManifest',
    2,
  ),
  installFromUrl: unbuiltRequest<[url: string]>('plugins:installFromUrl', 1),
  listBundledAvailable: unbuiltRequest<[]>('plugins:listBundledAvailable', 0),
  installBundled: unbuiltRequest<[id: string]>('plugins:installBundled', 1),
  pickDirectory: unbuiltRequest<[]>('plugins:pickDirectory', 0),
  onChanged: event<Fields[]>('plugins:changed'),
};
