import { packedRequest, request } from '../declare';
import type { Fields } from '../records/common';

export const ccImport = {
  discover: packedRequest<[opts?: Fields], [opts: Fields]>('ccImport:discover', (opts) => [opts ?? {}]),
  install: request<[payload: Fields]>('ccImport:install', 1),
  eject: request<[payload: Fields]>('ccImport:eject', 1),
  pickExtraRoot: request<[]>('ccImport:pickExtraRoot', 0),
};
