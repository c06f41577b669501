export { chatOnce } from './chat/once';
export { chatStream } from './chat/stream';
export type * from './chat/types';
export { getClientForProvider } from './endpoints/clients';
export { resolveProviderDescriptor } from './endpoints/resolve-provider';
export { ALL_WEB_SEARCH_PROVIDERS, keychainProviderFor } from './keys/web-search-providers';
export { registerModelHandlers } from './models/handlers';
export { getProviderForModel, resolveModel } from './models/resolve-model';
export { registerSettingsHandlers } from './settings/settings-handlers';
