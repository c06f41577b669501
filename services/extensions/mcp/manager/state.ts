import {
  type EventInput,
  type Fields,
  type McpAuthSnapshot,
  type McpAuthStatus,
  type McpElicitationEvent,
  type McpResourceChange,
  type McpServerConfig,
  type McpServerStatus,
  mcp,
  type Off,
} from '#bridge';
import { perRun } from '#platform';
import { push } from '#services/base';
import { recordEvent } from '#services/event-log';
import type { McpTool } from '#services/tools';
import type { McpHostedOAuthProvider } from '../sign-in/provider';
import type { McpClient } from './client';

export interface McpServerState {
  config: McpServerConfig;
  status: McpServerStatus;
  error?: string;
  /** Set when an attempt starts. */
  client?: McpClient;
  tools: McpTool[];
  /** Automatic restarts since a connection last held for a while. */
  restartCount: number;
  /** The attempt in flight. */
  connection?: Promise<void>;
  /** Fired by every close. Whatever belongs to that connection then does nothing more. */
  connectionAbort?: AbortController;
  /** The latest close, with all before it. */
  closing?: Promise<unknown>;
  authProvider?: McpHostedOAuthProvider;
  authStatus?: McpAuthStatus;
  authError?: string;
  /** The time-outs of the requests in flight. They do not count while the user is asked for this server. */
  clocks: Set<NodeJS.Timeout>;
  openQuestions: number;
}

export const managerState = perRun(() => ({
  /** Those of mcp-servers.json, in its order. */
  servers: new Map<string, McpServerState>(),
  pluginServers: new Map<string, McpServerState>(),
  initialized: false,
  /** Fires when the shutdown begins. */
  lifetime: new AbortController(),
  unsubscribePluginChanges: undefined as Off | undefined,
  pluginRefresh: Promise.resolve(),
  callbacks: {
    status: new Set<(serverId: string, status: McpServerStatus, error?: string) => void>(),
    authStatus: new Set<(snapshot: McpAuthSnapshot) => void>(),
    elicitation: new Set<(event: McpElicitationEvent) => void>(),
    resourceChange: new Set<(change: McpResourceChange) => void>(),
  },
}));

export function newServer(config: McpServerConfig): McpServerState {
  return { config, status: 'disconnected', tools: [], restartCount: 0, clocks: new Set(), openQuestions: 0 };
}

export function findServer(id: string): McpServerState | undefined {
  return managerState().servers.get(id) ?? managerState().pluginServers.get(id);
}

export function requireServer(id: string): McpServerState {
  const server = findServer(id);
  if (!server) throw new Error(`MCP server '${id}' not found`);
  return server;
}

export function allServers(): McpServerState[] {
  const { servers, pluginServers } = managerState();
  return [...servers.values(), ...pluginServers.values()];
}

export function isStopping(): boolean {
  return managerState().lifetime.signal.aborted;
}

export function setStatus(server: McpServerState, status: McpServerStatus, error?: string): void {
  const serverId = server.config.id;
  Object.assign(server, { status, error });
  callEach(managerState().callbacks.status, serverId, status, error);
  push(mcp.onStatusChanged, { serverId, status, ...(error && { error }) });
}

export function recordServerEvent(type: EventInput['type'], payload: Fields & { serverId: string }): void {
  recordEvent({ type, actorKind: 'system', entityKind: 'mcp-server', entityId: payload.serverId, payload });
}

export function callEach<Args extends unknown[]>(callbacks: Set<(...args: Args) => void>, ...args: Args): void {
  for (const callback of callbacks) {
    try {
      callback(...args);
    } catch {
      // The others must still hear of the change.
    }
  }
}
