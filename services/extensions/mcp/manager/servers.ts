// Which servers there are: those of the file and those of the enabled plugins, from the start to the shutdown.

import type { McpServerConfig } from '#bridge';
import { enabledPluginRoots, subscribeToPluginChanges } from '../../plugins/loader';
import { readPluginConnectors } from '../config/plugin-connectors';
import { loadConfigs, saveConfigs } from '../config/servers-file';
import { cleanupServer, connectServer } from './connection';
import { allServers, findServer, isStopping, type McpServerState, managerState, newServer, setStatus } from './state';

/** Waits for no server. Rejects, and starts nothing, when the file is broken. */
export async function initialize(): Promise<void> {
  const manager = managerState();
  if (manager.initialized) return;
  // Read before anything is marked as initialized, so that after a broken file a later call can
  // try again.
  const configs = loadConfigs();
  manager.initialized = true;
  // An aborted controller stays aborted, so a start after a shutdown needs a new one.
  manager.lifetime = new AbortController();
  for (const config of configs) register(manager.servers, config);
  manager.unsubscribePluginChanges = subscribeToPluginChanges(() => void refreshPluginConnectors());
  await refreshPluginConnectors();
}

export async function shutdown(): Promise<void> {
  const manager = managerState();
  // Comes first: from here on `isStopping` is true, and a plugin refresh that is still running
  // registers nothing more.
  manager.lifetime.abort();
  manager.unsubscribePluginChanges?.();
  manager.unsubscribePluginChanges = undefined;
  // The running refresh is awaited too, so that it no longer touches the maps when they are
  // cleared.
  await Promise.all([manager.pluginRefresh, ...allServers().map(cleanupServer)]);
  for (const kept of [manager.servers, manager.pluginServers, ...Object.values(manager.callbacks)]) kept.clear();
  manager.initialized = false;
}

export function addServerIfMissing(config: McpServerConfig): boolean {
  const { servers } = managerState();
  if (servers.has(config.id)) return false;
  const stored = loadConfigs();
  // An entry that is already in the file is not added again, since ids must be unique there.
  if (!stored.some(({ id }) => id === config.id)) saveConfigs([...stored, config]);
  register(servers, config);
  return true;
}

/** For a shipped server: the program owns the command, its arguments and its environment, the user all the rest. */
export function upsertManagedDefault(desired: McpServerConfig): 'added' | 'updated' | 'unchanged' {
  const server = managerState().servers.get(desired.id);
  if (!server) {
    addServerIfMissing(desired);
    return 'added';
  }
  // The defaults make a missing list or environment equal to an empty one, so that this difference
  // alone causes no restart.
  const ownedPart = ({ command, args = [], env = {} }: McpServerConfig) => JSON.stringify([command, args, env]);
  if (ownedPart(server.config) === ownedPart(desired)) return 'unchanged';
  // The stored entry is spread first, so the user's name, `enabled` and even unknown fields
  // survive.
  const refreshed = { ...server.config, command: desired.command, args: desired.args, env: desired.env };
  saveConfigs(loadConfigs().map((config) => (config.id === desired.id ? refreshed : config)));
  server.config = refreshed;
  if (refreshed.enabled) void restart(server);
  return 'updated';
}

export async function disconnect(id: string): Promise<void> {
  const server = findServer(id);
  if (!server) return;
  // The close is begun before the status is set but awaited after it, so listeners hear of the
  // disconnect without waiting for a process to end.
  const closed = cleanupServer(server);
  setStatus(server, 'disconnected');
  await closed;
}

/** Takes up an edit of the server's entry in the file. A server whose entry was deleted goes. */
export async function reconnect(id: string): Promise<void> {
  const server = findServer(id);
  if (!server) return;
  const config = currentConfig(id);
  if (!config) {
    // Removed before the close, so that nobody finds the server by its id while it is closing.
    managerState().servers.delete(id);
    return cleanupServer(server);
  }
  // A sign-in belongs to one address and one kind of authorization. When either changes, the old
  // provider and its status must not be carried over.
  if (config.url !== server.config.url || config.auth !== server.config.auth) {
    Object.assign(server, { authProvider: undefined, authStatus: undefined, authError: undefined });
  }
  server.config = config;
  await restart(server);
}

/** The entry that `reconnect` would connect with. */
export function currentConfig(id: string): McpServerConfig | undefined {
  const { servers, pluginServers } = managerState();
  // A server of the file is looked up in the file afresh, while one of a plugin keeps the entry
  // from the latest refresh.
  return servers.has(id) ? loadConfigs().find((config) => config.id === id) : pluginServers.get(id)?.config;
}

/** Refreshes run one after another. */
export function refreshPluginConnectors(): Promise<void> {
  const manager = managerState();
  // The `catch` is part of the chain, so one failed refresh neither blocks the next nor rejects
  // for a caller.
  manager.pluginRefresh = manager.pluginRefresh
    .then(applyPluginConnectors)
    .catch((error) => console.error('[mcp] Plugin connector refresh failed:', error));
  return manager.pluginRefresh;
}

async function applyPluginConnectors(): Promise<void> {
  // Checked when this refresh gets its turn, which may be long after it was asked for.
  if (isStopping()) return;
  const { pluginServers } = managerState();
  const configs = enabledPluginRoots().flatMap(({ pluginId, rootPath }) => readPluginConnectors(pluginId, rootPath));
  const desired = new Map(configs.map((config) => [config.id, config]));
  // For a server that no plugin names any more the right side is undefined, which equals no JSON
  // text, so it counts as outdated as well.
  const isOutdated = ({ config }: McpServerState) => JSON.stringify(config) !== JSON.stringify(desired.get(config.id));
  const outdated = [...pluginServers.values()].filter(isOutdated);
  // Dropped first, so that nothing connects them again while they close.
  for (const { config } of outdated) pluginServers.delete(config.id);
  await Promise.all(outdated.map(cleanupServer));
  // Unchanged servers are still in the map and keep their connection. The stop is checked again
  // because a shutdown may have begun during the closes above.
  for (const [id, config] of desired) if (!isStopping() && !pluginServers.has(id)) register(pluginServers, config);
}

function register(servers: Map<string, McpServerState>, config: McpServerConfig): void {
  // Stored before connecting, because `connectServer` is given only the id. The connection is not
  // awaited.
  servers.set(config.id, newServer(config));
  if (config.enabled) void connectServer(config.id);
}

async function restart(server: McpServerState): Promise<void> {
  // The old connection is closed completely before the new one starts. The count then goes back to
  // 0, so a restart asked for here has all its automatic restarts again.
  await cleanupServer(server);
  server.restartCount = 0;
  await connectServer(server.config.id);
}
