// Plugins are not built yet. Until they are, none is enabled and nothing changes.

import type { Off } from '#bridge';

export function enabledPluginRoots(): { pluginId: string; rootPath: string }[] {
  return [];
}

export function subscribeToPluginChanges(_listener: () => void): Off {
  return () => {};
}
