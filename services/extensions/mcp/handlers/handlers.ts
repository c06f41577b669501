/*
 * Connects the bridge's MCP calls to the manager, the server records and the sign-ins. Calls that
 * could run an unapproved command or open a link first put a question to the user. A refusal
 * rejects, so the steps after the question do not run.
 */
import { type McpResourceContent, mcp } from '#bridge';
import { desktop } from '#platform';
import { handle } from '#services/base';
import { approve, missingApproval } from '../config/approvals';
import { ensureNodeReplDefaultServer } from '../manager/default-servers';
import { mcpManager } from '../manager/manager';
import { currentConfig } from '../manager/servers';
import { findServer } from '../manager/state';
import { addServer } from './add-server';
import { confirm, confirmCommand, confirmGoogleHost } from './confirm';
import { setupGoogleOAuth } from './google-sign-in';
import { reauthorize } from './hosted-sign-in';

export function registerMcpHandlers(): void {
  handle(mcp.list, listServers);
  handle(mcp.getStatus, getStatus);
  handle(mcp.getAuthStatus, mcpManager.getAuthStatus);
  handle(mcp.listResources, (id, cursor?) => mcpManager.listResources(id, cursor));
  handle(mcp.listResourceTemplates, (id, cursor?) => mcpManager.listResourceTemplates(id, cursor));
  handle(mcp.readResource, readExactResource);
  handle(mcp.openResource, openResource);
  handle(mcp.reconnect, reviewAndReconnect);
  handle(mcp.reauthorize, reauthorize);
  handle(mcp.addServer, addServer);
  handle(mcp.setupGoogleOAuth, setupGoogleOAuth);
}

/** While the file is broken the answer is its failure, and not an empty list. After a repair the servers start. */
async function listServers() {
  // Awaited first, so that even the first answer includes the bundled server.
  await ensureNodeReplDefaultServer();
  return mcpManager.getServers();
}

function getStatus(id: string) {
  const server = findServer(id);
  if (!server) throw new Error(`Server '${id}' not found`);
  return { status: server.status, error: server.error };
}

/**
 * Asks only if an approval is missing. An unknown id has no config, so it skips the question and
 * goes on to the manager.
 */
async function reviewAndReconnect(id: string): Promise<void> {
  const config = currentConfig(id);
  const approval = config && missingApproval(config);
  if (approval) {
    await (approval === 'command' ? confirmCommand : confirmGoogleHost)(config, 'Connector not started');
    // Recorded before the reconnect, because opening the connection checks for a missing approval
    // again and would stop at "Not approved".
    approve(config, approval);
  }
  await mcpManager.reconnect(id);
}

async function readExactResource(id: string, uri: string): Promise<McpResourceContent[]> {
  const contents = await mcpManager.readResource(id, uri);
  // One content with another URI discards the whole answer. An empty answer passes, since there is
  // nothing that mismatches.
  if (contents.every((content) => content.uri === uri)) return contents;
  throw new Error(`MCP server '${id}' returned mismatched resource content`);
}

async function openResource(id: string, uri: string): Promise<void> {
  // Text that does not parse as a URL throws here, before any question.
  const { protocol, username, password, hostname, href } = new URL(uri);
  if (protocol !== 'https:' && protocol !== 'http:')
    throw new Error('Only HTTP(S) MCP resource links can open externally');
  if (username || password) throw new Error('MCP resource links containing credentials are refused');
  await confirm(
    {
      type: 'question',
      title: 'Open MCP resource?',
      message: `Open ${hostname} outside Oskavel?`,
      detail: `Connector: ${id}\n${href}`,
      goOn: 'Open',
    },
    'Open cancelled by user.',
  );
  // Opens the parsed href, the same text the dialog showed, and not the raw input.
  await desktop().opener.url(href);
}
