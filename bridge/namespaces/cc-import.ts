/*
 * Declares the requests that find plugin bundles, install one, eject a skill from a plugin and
 * pick a further folder to search.
 */
import { packedRequest, request } from '../declare';
import type { CcEjectResult, CcImportResult, CcPluginBundle } from '../records/plugins';

type DiscoverOptions = { extraRoots?: string[] };

/**
 * `discover()` sends `[{}]`, so its handler gets an object even when the caller gives none.
 */
export const ccImport = {
  discover: packedRequest<[opts?: DiscoverOptions], [opts: DiscoverOptions], CcPluginBundle[]>(
    'ccImport:discover',
    (opts) => [opts ?? {}],
  ),
  install: request<[payload: { sourcePath: string; overwrite?: boolean }], CcImportResult>('ccImport:install', 1),
  eject: request<[payload: { pluginId: string; skillSlug: string; overwrite?: boolean }], CcEjectResult>(
    'ccImport:eject',
    1,
  ),
  pickExtraRoot: request<[], string | null>('ccImport:pickExtraRoot', 0),
};
