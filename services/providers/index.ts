export { chatOnce } from './chat/once';
export { chatStream } from './chat/stream';
export type * from './chat/types';
export { getClientForProvider } from './clients';
export { registerModelHandlers } from './model-handlers';
export { getProviderForModel, resolveModel } from './resolve-model';
export { resolveProviderDescriptor } from './resolve-provider';
export { registerSettingsHandlers } from './settings-handlers';
export { ALL_WEB_SEARCH_PROVIDERS, keychainProviderFor, type WebSearchProvider } from './web-search-providers';
