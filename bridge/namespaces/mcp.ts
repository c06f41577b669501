import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const mcp = {
  list: request<[]>('mcp:list', 0),
  getStatus: request<[id: string]>('mcp:getStatus', 1),
  getAuthStatus: request<[id: string]>('mcp:getAuthStatus', 1),
  listResources: request<[id: string, cursor?: string]>('mcp:listResources', 2),
  listResourceTemplates: request<[id: string, cursor?: string]>('mcp:listResourceTemplates', 2),
  readResource: request<[id: string, uri: string]>('mcp:readResource', 2),
  openResource: request<[id: string, uri: string]>('mcp:openResource', 2),
  reconnect: request<[id: string]>('mcp:reconnect', 1),
  reauthorize: request<[id: string]>('mcp:reauthorize', 1),
  addServer: request<[config: Fields]>('mcp:addServer', 1),
  setupGoogleOAuth: request<[]>('mcp:setupGoogleOAuth', 0),
  approveToolCall: request<[callId: string, approved: boolean]>('mcp:approveToolCall', 2),
  onStatusChanged: event<Fields>('mcp:statusChanged'),
  onAuthStatusChanged: event<Fields>('mcp:authStatusChanged'),
  onElicitationChanged: event<Fields>('mcp:elicitationChanged'),
  onResourceChanged: event<Fields>('mcp:resourceChanged'),
  onConfirmationRequired: event<Fields>('mcp:confirmationRequired'),
};
