import { registerTabChannels } from './tab-channels';

export function registerBrowserHandlers(): void {
  registerTabChannels();
}
