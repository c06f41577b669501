export { registerMcpHandlers } from './mcp/handlers/handlers';
export { ensureNodeReplDefaultServer } from './mcp/manager/default-servers';
export { type McpManager, mcpManager } from './mcp/manager/manager';
export { mcpResourceTools } from './mcp/tools/resource-tools';
export { registerSlashHandlers } from './slash-commands/handlers';
export { initializeSlashCommandLoader, shutdownSlashCommandLoader } from './slash-commands/loader';
