import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const plugins = {
  list: request<[]>('plugins:list', 0),
  get: request<[id: string]>('plugins:get', 1),
  enable: request<[id: string]>('plugins:enable', 1),
  disable: request<[id: string]>('plugins:disable', 1),
  remove: request<[id: string]>('plugins:remove', 1),
  installFromDirectory: request<[srcPath: string]>('plugins:installFromDirectory', 1),
  installFromManifest: request<[manifest: Fields, files?: Record<string, string>]>('plugins:installFromManifest', 2),
  installFromUrl: request<[url: string]>('plugins:installFromUrl', 1),
  listBundledAvailable: request<[]>('plugins:listBundledAvailable', 0),
  installBundled: request<[id: string]>('plugins:installBundled', 1),
  pickDirectory: request<[]>('plugins:pickDirectory', 0),
  onChanged: event<Fields[]>('plugins:changed'),
};
