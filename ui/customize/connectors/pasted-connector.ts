import { isRecord, type McpServerConfig } from '#bridge';
import { type Pasted, pastedJson } from '../parts/pasted';

export const asPasteText = (config: McpServerConfig) => JSON.stringify(config, null, 2);

export const PLACEHOLDER_JSON = asPasteText({
  id: 'hosted-mcp',
  name: 'Hosted MCP',
  transport: 'streamable-http',
  url: 'https://mcp.example.com/mcp',
  auth: 'oauth',
  enabled: true,
});

/** Takes the one server out of an `mcpServers` wrapper. The back end judges the rest, and finds a missing transport. */
export function pastedConnector(text: string): Pasted<unknown> {
  const pasted = pastedJson(text);
  if ('error' in pasted || !isRecord(pasted.value) || !('mcpServers' in pasted.value)) return pasted;
  const { mcpServers } = pasted.value;
  const [first, second] = isRecord(mcpServers) ? Object.entries(mcpServers) : [];
  if (!first) return { error: 'mcpServers object is empty' };
  if (second) return { error: 'JSON paste supports one server at a time' };
  const [id, server] = first;
  return { value: { id, ...(isRecord(server) && server) } };
}
