/*
 * Offers three read-only tools through which a model lists the resources and templates of MCP
 * servers and reads one resource. The two list tools share `listing`, which asks one named server
 * or all connected ones with resource support and tags the items with their server. Reading goes
 * through `read`, which insists on an exact URI and turns the contents into content blocks. All
 * three answer JSON text and pass on the abort signal of the call.
 */
import type { Fields, McpResourceContent, McpResourcePage, ToolRisk } from '#bridge';
import { asString, type NativeTool, nativeTool, type ToolCallContext } from '#services/base';
import { objectSchema } from '#services/tools';
import { allServers } from '../manager/state';
import { getResourceCapabilities, listResources, listResourceTemplates, readResource } from '../resources/resources';

const SERVER_PROPERTY = {
  type: 'string',
  description:
    'Exact configured MCP server id. Omit on list operations to query the first page from every connected resource-capable server.',
};
const CURSOR_PROPERTY = {
  type: 'string',
  description:
    'Opaque cursor returned by this same server. A cursor requires server so pagination cannot cross provenance boundaries.',
};
/**
 * Neither property is listed as required. That a cursor needs a server is enforced in `listing`.
 */
const LIST_SCHEMA = objectSchema({ server: SERVER_PROPERTY, cursor: CURSOR_PROPERTY });
const READ_SCHEMA = objectSchema(
  {
    server: { type: 'string', description: 'Exact configured MCP server id.' },
    uri: { type: 'string', description: 'Exact absolute resource URI returned by that server.' },
  },
  ['server', 'uri'],
);
/**
 * Spread into all three tools, so a change here alters how each of them is approved and scheduled.
 */
const READING = {
  providerId: 'mcp',
  risks: ['read', 'network'] as ToolRisk[],
  requiresApproval: false,
  parallelizable: true,
  lazy: true,
};

export const mcpResourceTools: NativeTool[] = [
  nativeTool(
    {
      ...READING,
      name: 'list_mcp_resources',
      title: 'List MCP resources',
      description:
        'List concrete resources exposed by one MCP server, or the first page from every connected resource-capable server. Results retain exact server provenance.',
      inputSchema: LIST_SCHEMA,
    },
    listing('resources', listResources),
  ),
  nativeTool(
    {
      ...READING,
      name: 'list_mcp_resource_templates',
      title: 'List MCP resource templates',
      description:
        'List URI templates exposed by one MCP server, or the first page from every connected resource-capable server. Results retain exact server provenance.',
      inputSchema: LIST_SCHEMA,
    },
    listing('resourceTemplates', listResourceTemplates),
  ),
  nativeTool(
    {
      ...READING,
      name: 'read_mcp_resource',
      title: 'Read MCP resource',
      description:
        'Read one exact resource URI from one exact MCP server. Text, image, audio, and generic blobs return as canonical content blocks with server and URI provenance.',
      inputSchema: READ_SCHEMA,
    },
    read,
  ),
];

type ListPage = (serverId: string, cursor?: string, signal?: AbortSignal) => Promise<McpResourcePage<object>>;

/**
 * `member` becomes the key of the items in a page. With 'resources', server 'docs' and one item {
 * uri: 'x' }, the page is { server: 'docs', resources: [{ server: 'docs', uri: 'x' }] }; an
 * undefined `nextCursor` drops out in `JSON.stringify`.
 */
function listing(member: string, listPage: ListPage) {
  return async (args: Fields, { signal }: ToolCallContext): Promise<string> => {
    const [named, cursor] = [asString(args.server), asString(args.cursor)];
    // A cursor has meaning for the server that issued it, and without a name it would be sent to
    // all of them.
    if (cursor && !named) throw new Error('MCP pagination cursor requires an exact server id');
    const pages = (named ? [named] : serversWithResources()).map(async (server) => {
      const { items, nextCursor } = await listPage(server, cursor, signal);
      return { server, [member]: items.map((item) => ({ server, ...item })), nextCursor };
    });
    // The servers are asked at the same time, but pages keep the order of the names. One rejected
    // request rejects the whole call.
    return JSON.stringify({ pages: await Promise.all(pages) });
  };
}

/**
 * Sorted by id, so that the order of pages does not depend on the order in which servers were
 * configured or connected.
 */
function serversWithResources(): string[] {
  return allServers()
    .filter(({ status, config }) => status === 'connected' && getResourceCapabilities(config.id).supported)
    .map(({ config }) => config.id)
    .sort((a, b) => a.localeCompare(b));
}

async function read(args: Fields, { signal }: ToolCallContext): Promise<string> {
  const [server, uri] = [asString(args.server), asString(args.uri)];
  if (!server) throw new Error('MCP resource read requires server');
  if (!uri) throw new Error('MCP resource read requires uri');
  const contents = await readResource(server, uri, signal);
  // The comparison is literal, so even a different spelling of the same address is refused. One
  // foreign entry fails the whole read; an empty answer passes and gives an empty `content`.
  const foreign = contents.find((content) => content.uri !== uri);
  if (foreign) throw new Error(`MCP server '${server}' returned '${foreign.uri}' while reading exact URI '${uri}'`);
  return JSON.stringify({
    server,
    uri,
    content: contents.map((content) => toCanonicalMcpContentBlock(server, content)),
  });
}

function toCanonicalMcpContentBlock(server: string, { uri, text, blob = '', mimeType }: McpResourceContent): Fields {
  // Tested by type and not by truth, so that an empty text still counts as text. Text wins when a
  // blob is present too.
  if (typeof text === 'string') {
    return { type: 'resource', resource: { uri, mimeType: mimeType ?? 'text/plain', text, _meta: { server } } };
  }
  // With neither text nor blob, the default '' fails this check and the read throws.
  validateBase64(blob);
  mimeType ??= 'application/octet-stream';
  // 'Image/PNG' gives 'image' and thus an image block, with the MIME type kept as it was sent.
  // 'application/pdf' gives undefined and falls through to a generic resource.
  const type = /^(image|audio)\//.exec(mimeType.toLowerCase())?.[1];
  if (type) return { type, data: blob, mimeType, _meta: { server, uri } };
  return { type: 'resource', resource: { uri, mimeType, blob, _meta: { server } } };
}

function validateBase64(blob: string): void {
  // The pattern alone would let 'QQ=' pass, so the length must be a multiple of four as well:
  // 'QQ==' is accepted. Line breaks and the URL variant's '-' and '_' are refused.
  if (blob.length % 4 !== 0 || !/^[A-Za-z0-9+/]+={0,2}$/.test(blob)) {
    throw new Error('MCP resource blob is not valid base64');
  }
}
