/*
 * Registers the handlers of the tab requests first, then those of the developer requests.
 */
import { registerDeveloperChannels } from './developer-channels';
import { registerTabChannels } from './tab-channels';

export function registerBrowserHandlers(): void {
  registerTabChannels();
  registerDeveloperChannels();
}
