import { event, request, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const mcp = {
  list: unbuiltRequest<[]>('mcp:list', 0),
  getStatus: unbuiltRequest<[id: string]>('mcp:getStatus', 1),
  getAuthStatus: unbuiltRequest<[id: string]>('mcp:getAuthStatus', 1),
  listResources: unbuiltRequest<[id: string, cursor?: string]>('mcp:listResources', 2),
  listResourceTemplates: unbuiltRequest<[id: string, cursor?: string]>('mcp:listResourceTemplates', 2),
  readResource: unbuiltRequest<[id: string, uri: string]>('mcp:readResource', 2),
  openResource: unbuiltRequest<[id: string, uri: string]>('mcp:openResource', 2),
  reconnect: unbuiltRequest<[id: string]>('mcp:reconnect', 1),
  reauthorize: unbuiltRequest<[id: string]>('mcp:reauthorize', 1),
  addServer: unbuiltRequest<[config: Fields]>('mcp:addServer', 1),
  setupGoogleOAuth: unbuiltRequest<[]>('mcp:setupGoogleOAuth', 0),
  approveToolCall: request<[callId: string, approved: boolean], null>('mcp:approveToolCall', 2),
  onStatusChanged: event<Fields>('mcp:statusChanged'),
  onAuthStatusChanged: event<Fields>('mcp:authStatusChanged'),
  onElicitationChanged: event<Fields>('mcp:elicitationChanged'),
  onResourceChanged: event<Fields>('mcp:resourceChanged'),
  onConfirmationRequired: event<{ callId: string; serverId: string; toolName: string; args: Fields }>(
    'mcp:confirmationRequired',
  ),
};
