/*
 * Registers the bundled REPL server with the manager, once per run and only after the manager has
 * started. If its script is not on disk, a warning is logged and the manager goes on without it.
 */
import { existsSync } from 'node:fs';
import type { McpServerConfig } from '#bridge';
import { desktop, perRun } from '#platform';
import { errorMessage, resourcePath } from '#services/base';
import { NODE_REPL_SERVER_ID } from '#services/tools';
import { initialize, upsertManagedDefault } from './servers';
import { isStopping } from './state';

const defaults = perRun(() => ({ ensured: false }));

/** Starts the manager, with the REPL server in its list. After a start that failed, a further call tries again. */
export async function ensureNodeReplDefaultServer(): Promise<void> {
  if (isStopping()) return;
  await initialize();
  // Checked again because the manager may have begun to stop, or another call may have registered
  // the server, during the wait.
  if (defaults().ensured || isStopping()) return;
  // Set only after a successful start, so a failed one can be repeated. No await follows, so
  // parallel calls cannot register twice.
  defaults().ensured = true;
  ensureDefaultMcpServers();
}

function ensureDefaultMcpServers(): void {
  const servers = getDefaultMcpServers();
  if (servers.length === 0) console.warn('[mcp-defaults] No bundled servers found on disk; skipping registration.');
  // An unchanged or failed server adds nothing to the log line, and one failure does not stop the
  // rest.
  const changes = servers.flatMap((config) => {
    try {
      const outcome = upsertManagedDefault(config);
      return outcome === 'unchanged' ? [] : `${config.id}:${outcome}`;
    } catch (error) {
      console.error(`[mcp-defaults] Failed to register default server '${config.id}':`, errorMessage(error));
      return [];
    }
  });
  if (changes.length > 0) console.log(`[mcp-defaults] Default MCP servers: ${changes.join(', ')}`);
}

function getDefaultMcpServers(): McpServerConfig[] {
  const script = resourcePath('mcp', 'node-repl', 'server.mjs');
  if (!existsSync(script)) return [];
  // The script is run by the app's own executable, so the path is asked for at run time.
  const command = desktop().app.path('exe');
  return [
    {
      id: NODE_REPL_SERVER_ID,
      name: 'Node REPL',
      transport: 'stdio',
      command,
      args: [script],
      auth: 'none',
      enabled: true,
    },
  ];
}
