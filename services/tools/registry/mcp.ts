import type { Fields, ToolDescriptor } from '#bridge';
import { slot } from '#services/base';
import { completeDescriptor } from './descriptors';

/** A tool as its server lists it. */
export interface McpTool {
  name: string;
  description?: string;
  inputSchema?: Fields;
}

interface McpTools {
  /** The servers that are connected right now. */
  getAllTools(): { serverId: string; tools: McpTool[] }[];
  /** Answers the result's text, or its raw content. Throws when the call fails. */
  callTool(serverId: string, toolName: string, args: Fields, signal?: AbortSignal): Promise<unknown>;
}

export const mcpTools = slot<McpTools>('mcpTools', {
  getAllTools: () => [],
  callTool: async (serverId) => {
    throw new Error(`MCP server '${serverId}' is not connected`);
  },
});

/** The shipped server that runs any code, outside the sandbox. */
export const NODE_REPL_SERVER_ID = 'node-repl';

/** The tools of the default browser server that act on a page, without their "browser_" prefix. */
const CHROME_DESTRUCTIVE = new Set([
  ...['click', 'fill', 'submit', 'type', 'press', 'select_option'],
  ...['fill_form', 'press_key', 'drag', 'file_upload'],
  ...['drop', 'handle_dialog', 'evaluate', 'run_code_unsafe'],
]);

/** Built anew each time, so that a server's tools come and go with its connection. */
export function mcpDescriptors(): ToolDescriptor[] {
  const servers = mcpTools.get().getAllTools();
  return servers.flatMap(({ serverId, tools }) => tools.map((tool) => describe(serverId, tool)));
}

/** Describes only the tool that is found: every call looks its tool up several times, among thousands. */
export function findMcpDescriptor(matches: (id: string) => boolean): ToolDescriptor | undefined {
  for (const { serverId, tools } of mcpTools.get().getAllTools()) {
    const tool = tools.find(({ name }) => matches(`${serverId}__${name}`));
    if (tool) return describe(serverId, tool);
  }
  return undefined;
}

function describe(serverId: string, { name, description, inputSchema }: McpTool): ToolDescriptor {
  const id = `${serverId}__${name}`;
  const destructive =
    serverId === NODE_REPL_SERVER_ID ||
    (serverId === 'chrome' && CHROME_DESTRUCTIVE.has(name.replace(/^browser_/, '')));
  return completeDescriptor({
    id,
    name: id,
    title: name,
    description: description ?? '',
    providerKind: 'mcp',
    providerId: serverId,
    inputSchema: inputSchema ?? { type: 'object', properties: {} },
    risks: destructive ? ['destructive', 'write', 'network'] : ['network'],
    requiresApproval: destructive,
    enabled: true,
    lazy: true,
    mcp: { serverId, toolName: name },
  });
}
