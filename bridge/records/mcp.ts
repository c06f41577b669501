export interface McpServerConfig {
  /** A plugin's server carries "<plugin id>:<connector id>". */
  id: string;
  name: string;
  transport: 'stdio' | 'sse' | 'streamable-http';
  /** For "sse" and "streamable-http". */
  url?: string;
  /** For "stdio", like `args` and `env`. */
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  auth: 'none' | 'oauth' | 'google-oauth';
  enabled: boolean;
  pluginId?: string;
}

export type McpServerStatus = 'disconnected' | 'connecting' | 'connected' | 'error';

export type McpAuthStatus =
  'not-required' | 'connected' | 'signed-out' | 'expired' | 'authorizing' | 'authorization-required' | 'error';

/** Without `env`, which may hold tokens. */
export interface McpServerView extends Omit<McpServerConfig, 'env'> {
  status: McpServerStatus;
  error?: string;
  authStatus: McpAuthStatus;
  authError?: string;
}

export interface McpStatusEvent {
  serverId: string;
  status: McpServerStatus;
  error?: string;
}

export interface McpAuthSnapshot {
  serverId: string;
  status: McpAuthStatus;
  error?: string;
}

/** A server asks the user to open an address. */
export interface McpElicitationEvent {
  serverId: string;
  elicitationId: string;
  status: 'awaiting-consent' | 'accepted' | 'declined' | 'cancelled' | 'completed';
  domain?: string;
}

interface McpListed {
  name: string;
  title?: string;
  description?: string;
  mimeType?: string;
}

export interface McpResource extends McpListed {
  uri: string;
}

export interface McpResourceTemplate extends McpListed {
  uriTemplate: string;
}

export interface McpResourcePage<Item = McpResource> {
  items: Item[];
  /** Absent on the last page. */
  nextCursor?: string;
}

/** Holds either `text` or `blob`, which is Base64. */
export interface McpResourceContent {
  uri: string;
  mimeType?: string;
  text?: string;
  blob?: string;
}

export interface McpResourceChange {
  serverId: string;
  kind: 'list-changed' | 'resource-updated';
  /** Only for "resource-updated". */
  uri?: string;
}
