export { registerBrowserHandlers } from './browser-channels';
export { browserTools } from './browser-tools/tools';
export { financeQuoteTool } from './current-info/finance';
export { sportsLookupTool } from './current-info/sports';
export { timeLookupTool } from './current-info/time';
export { weatherLookupTool } from './current-info/weather';
export { frontendQaTool } from './frontend-check/tool';
export { imageEditTool, imageGenerateTool, imageVariationTool } from './images/tools';
export { browserDeveloperTools } from './inspection/tools';
export {
  DNS_LOOKUP_FAILED,
  fetchWithTimeout,
  readCappedBytes,
} from './net/guard';
export { type Network, network } from './net/network';
export { webFindTool, webOpenTool } from './pages/tools';
export type { WebSearchOptions, WebSearchResult } from './search/adapter';
export { getWebSearchAdapterById, isProviderConfigured } from './search/choose';
export { imageSearchTool, webSearchTool } from './search/tools';
export { registerCurrentInfoHandlers } from './settings-channels/current-info';
export { registerImageToolsHandlers } from './settings-channels/image-gen';
export { registerWebToolsHandlers } from './settings-channels/web-tools';
export { closeTabsOf, destroyAll as destroyAllTabs } from './tabs/tabs';
