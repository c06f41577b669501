/*
 * Gathers the manager's functions from its neighbours into one object for the rest of the back
 * end. It holds no state itself: servers and subscribers are looked up in the shared manager state
 * on each call. What it adds are read-only views of the servers and ways to subscribe to changes.
 */
import type { McpServerView } from '#bridge';
import * as resources from '../resources/resources';
import { beginHostedAuthorization, completeHostedAuthorization } from '../sign-in/hosted';
import { getAuthStatus, resolveAuthStatus } from '../sign-in/status';
import { connectServer } from './connection';
import {
  addServerIfMissing,
  disconnect,
  initialize,
  reconnect,
  refreshPluginConnectors,
  shutdown,
  upsertManagedDefault,
} from './servers';
import { allServers, findServer, type McpServerState, managerState } from './state';
import { callTool } from './tool-calls';

/** The back end's client of MCP servers. */
export const mcpManager = {
  initialize,
  shutdown,
  refreshPluginConnectors,
  addServerIfMissing,
  upsertManagedDefault,
  getServers: () => allServers().map(toView),

  connect: connectServer,
  disconnect,
  reconnect,

  // An unknown id gives an empty list, not an error.
  listTools: (id: string) => findServer(id)?.tools ?? [],
  getAllTools: () =>
    allServers()
      .filter(({ status, tools }) => status === 'connected' && tools.length > 0)
      .map(({ config, tools }) => ({ serverId: config.id, tools })),
  callTool,

  ...resources,

  getAuthStatus,
  beginHostedAuthorization,
  completeHostedAuthorization,

  onStatusChange: subscription(() => managerState().callbacks.status),
  onAuthStatusChange: subscription(() => managerState().callbacks.authStatus),
  onElicitationChange: subscription(() => managerState().callbacks.elicitation),
  onResourceChange: subscription(() => managerState().callbacks.resourceChange),
};

function toView(server: McpServerState): McpServerView {
  // The environment is left out of the view, as it may hold tokens.
  const { env: _mayHoldTokens, ...config } = server.config;
  const { status, error, authError } = server;
  return { ...config, status, error, authStatus: resolveAuthStatus(server), authError };
}

/**
 * Takes a function, so the set is looked up at subscription and not while this module loads. `add`
 * returns the set itself, from which the returned function later removes the callback. A shutdown
 * empties these sets.
 */
function subscription<Callback>(callbacks: () => Set<Callback>) {
  return (callback: Callback) => {
    const subscribed = callbacks().add(callback);
    return () => subscribed.delete(callback);
  };
}
