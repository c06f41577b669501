import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const ccImport = {
  discover: { ...unbuiltRequest<[opts?: Fields]>('ccImport:discover', 1), pack: (opts?: Fields) => [opts ?? {}] },
  install: unbuiltRequest<[payload: Fields]>('ccImport:install', 1),
  eject: unbuiltRequest<[payload: Fields]>('ccImport:eject', 1),
  pickExtraRoot: unbuiltRequest<[]>('ccImport:pickExtraRoot', 0),
};
