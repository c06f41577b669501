/*
 * Manages MCP servers and what they offer: status, authorization, resources and tool calls that
 * need consent. Requests act on a server by id, and events report later changes. A tool call
 * waiting for consent arrives through onConfirmationRequired, and its callId goes back with the
 * answer in approveToolCall.
 */
import { event, request } from '../declare';
import type { Fields } from '../records/common';
import type {
  McpAuthSnapshot,
  McpElicitationEvent,
  McpResourceChange,
  McpResourceContent,
  McpResourcePage,
  McpResourceTemplate,
  McpServerConfig,
  McpServerView,
  McpStatusEvent,
} from '../records/mcp';

/**
 * The cursor continues a paged listing and counts toward the 2 even when left out. addServer takes
 * unknown, so the compiler accepts a config of any shape. reconnect answers null, so its effect
 * shows in getStatus or onStatusChanged, whereas reauthorize returns the authorization snapshot
 * directly.
 */
export const mcp = {
  list: request<[], McpServerView[]>('mcp:list', 0),
  getStatus: request<[id: string], Pick<McpServerView, 'status' | 'error'>>('mcp:getStatus', 1),
  getAuthStatus: request<[id: string], McpAuthSnapshot>('mcp:getAuthStatus', 1),
  listResources: request<[id: string, cursor?: string], McpResourcePage>('mcp:listResources', 2),
  listResourceTemplates: request<[id: string, cursor?: string], McpResourcePage<McpResourceTemplate>>(
    'mcp:listResourceTemplates',
    2,
  ),
  readResource: request<[id: string, uri: string], McpResourceContent[]>('mcp:readResource', 2),
  openResource: request<[id: string, uri: string], null>('mcp:openResource', 2),
  reconnect: request<[id: string], null>('mcp:reconnect', 1),
  reauthorize: request<[id: string], McpAuthSnapshot>('mcp:reauthorize', 1),
  addServer: request<[config: unknown], McpServerConfig>('mcp:addServer', 1),
  setupGoogleOAuth: request<[], null>('mcp:setupGoogleOAuth', 0),
  approveToolCall: request<[callId: string, approved: boolean], null>('mcp:approveToolCall', 2),
  onStatusChanged: event<McpStatusEvent>('mcp:statusChanged'),
  onAuthStatusChanged: event<McpAuthSnapshot>('mcp:authStatusChanged'),
  onElicitationChanged: event<McpElicitationEvent>('mcp:elicitationChanged'),
  onResourceChanged: event<McpResourceChange>('mcp:resourceChanged'),
  onConfirmationRequired: event<{ callId: string; serverId: string; toolName: string; args: Fields }>(
    'mcp:confirmationRequired',
  ),
};
