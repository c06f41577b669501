/*
 * Lists and reads the resources of a connected MCP server, and turns its update notices for a URI
 * on and off. Requests go through `runResourceRequest`, which demands a connection and advertised
 * support before it lets the caller's `send` function use the client under the call's time limit.
 * Listed pages and read contents are checked against the bounds before they are returned. Nothing
 * is kept between calls: to go on with a list, the caller hands `nextCursor` back.
 */
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js';
import type { McpResourceContent, McpResourcePage, McpResourceTemplate } from '#bridge';
import { isRecord } from '#services/base';
import type { McpClient } from '../manager/client';
import { requireConnected, withinCallTimeout } from '../manager/requests';
import { findServer } from '../manager/state';
import { assertBoundedContents, assertBoundedPage, validateCursor, validateResourceUri } from './bounds';

class McpResourceCapabilityError extends Error {
  override name = 'McpResourceCapabilityError';
  constructor(readonly serverId: string) {
    super(`MCP server '${serverId}' does not advertise resource support`);
  }
}

class MCPRequestTimeoutError extends Error {
  override name = 'MCPRequestTimeoutError';
  constructor(
    readonly serverId: string,
    readonly operation: string,
    readonly timeoutMs: number,
  ) {
    // Whole seconds, rounded: 1500 ms reads as 2s.
    super(`MCP request '${operation}' on '${serverId}' did not respond within ${Math.round(timeoutMs / 1000)}s.`);
  }
}

/**
 * Answers false three times, instead of throwing, for a server that is unknown or has no client.
 */
export function getResourceCapabilities(serverId: string) {
  const resources = findServer(serverId)?.client?.getServerCapabilities()?.resources;
  return {
    supported: Boolean(resources),
    subscribe: Boolean(resources?.subscribe),
    listChanged: Boolean(resources?.listChanged),
  };
}

export async function listResources(serverId: string, cursor?: string, signal?: AbortSignal): Promise<McpResourcePage> {
  // The cursor is checked inside the callback, so a missing connection or missing support is
  // reported before a bad cursor.
  const { resources, nextCursor } = await runResourceRequest(serverId, 'resources/list', signal, (client, options) =>
    client.listResources({ cursor: validateCursor(cursor) }, options),
  );
  assertBoundedPage('resource', resources);
  for (const { uri } of resources) validateResourceUri(uri);
  return { items: resources, nextCursor };
}

export async function listResourceTemplates(
  serverId: string,
  cursor?: string,
  signal?: AbortSignal,
): Promise<McpResourcePage<McpResourceTemplate>> {
  const page = await runResourceRequest(serverId, 'resources/templates/list', signal, (client, options) =>
    client.listResourceTemplates({ cursor: validateCursor(cursor) }, options),
  );
  // Templates get no URI check, as the placeholder in one such as `note:{n}` is still open.
  assertBoundedPage('resource template', page.resourceTemplates);
  return { items: page.resourceTemplates, nextCursor: page.nextCursor };
}

/** The contents may stand under other URIs than the one asked for. */
export async function readResource(serverId: string, uri: string, signal?: AbortSignal): Promise<McpResourceContent[]> {
  // In contrast to the cursor, a bad URI is reported before the connection is looked at.
  validateResourceUri(uri);
  const { contents } = await runResourceRequest(serverId, 'resources/read', signal, (client, options) =>
    client.ask('resources/read', { uri }, options),
  );
  // Must precede the bounds check, which takes an array of objects for granted.
  if (!Array.isArray(contents) || !contents.every(isContent)) {
    throw new Error(`MCP server '${serverId}' returned malformed resource content`);
  }
  assertBoundedContents(contents);
  return contents;
}

export const subscribeResource = changeSubscription('resources/subscribe');
export const unsubscribeResource = changeSubscription('resources/unsubscribe');

/**
 * Builds both functions from the operation's name. Each demands the `subscribe` flag first, then
 * goes through the general checks of `runResourceRequest`.
 */
function changeSubscription(operation: string) {
  return async (serverId: string, uri: string, signal?: AbortSignal): Promise<void> => {
    if (!getResourceCapabilities(serverId).subscribe) throw new McpResourceCapabilityError(serverId);
    await runResourceRequest(serverId, operation, signal, (client, options) =>
      client.ask(operation, { uri: validateResourceUri(uri) }, options),
    );
  };
}

function runResourceRequest<Answer>(
  serverId: string,
  operation: string,
  signal: AbortSignal | undefined,
  send: (client: McpClient, options: RequestOptions) => Promise<Answer>,
): Promise<Answer> {
  const { server, client } = requireConnected(serverId);
  if (!getResourceCapabilities(serverId).supported) throw new McpResourceCapabilityError(serverId);
  // Passed as a function because `withinCallTimeout` supplies the time limit, which is not known
  // here.
  const timeoutError = (timeoutMs: number) => new MCPRequestTimeoutError(serverId, operation, timeoutMs);
  return withinCallTimeout(server, signal, timeoutError, (options) => send(client, options));
}

function isContent(value: unknown): value is McpResourceContent {
  // `??` passes over null as well as a field left out: `{ text: null, blob: 'AA==' }` is a
  // content, `{}` is not. A missing MIME type is allowed, a number in its place is not.
  return isRecord(value) && [value.text ?? value.blob, value.mimeType ?? ''].every((text) => typeof text === 'string');
}
