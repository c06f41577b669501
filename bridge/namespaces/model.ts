/*
 * Lists models and providers, switches the active model, and maintains custom models and those
 * imported from a provider's live list.
 */
import { packedRequest, request } from '../declare';
import type {
  CatalogVerificationReport,
  CustomModelInput,
  LiveImportResult,
  ModelListEntry,
  ProviderDescriptor,
} from '../records/models';

/**
 * importLive packs its two arguments into one object: importLive('p', ['a', 'b']) sends {
 * provider: 'p', ids: ['a', 'b'] }. The receiving side must therefore expect a single argument.
 */
export const model = {
  list: request<[], ModelListEntry[]>('model:list', 0),
  listProviders: request<[], ProviderDescriptor[]>('model:listProviders', 0),
  getActive: request<[], string>('model:getActive', 0),
  setActive: request<[id: string], null>('model:setActive', 1),
  addCustom: request<[model: CustomModelInput], ModelListEntry[]>('model:addCustom', 1),
  removeCustom: request<[id: string], ModelListEntry[]>('model:removeCustom', 1),
  verifyCatalog: request<[], CatalogVerificationReport>('model:verifyCatalog', 0),
  listLive: request<[provider: string], string[]>('model:listLive', 1),
  importLive: packedRequest<
    [provider: string, ids: string[]],
    [input: { provider: string; ids: string[] }],
    LiveImportResult
  >('model:importLive', (provider, ids) => [{ provider, ids }]),
};
