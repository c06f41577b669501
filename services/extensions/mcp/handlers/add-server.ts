/*
 * Adds a connector that the user typed or pasted. The input is first reduced to known fields, then
 * relative arguments are resolved, then the user is asked, and only after consent is the server
 * stored. A refusal throws, so nothing is added.
 */
import { resolve } from 'node:path';
import type { Fields, McpServerConfig } from '#bridge';
import { isRecord, trimmedText } from '#services/base';
import { getActiveWorkspace } from '#services/settings';
import { approve, missingApproval } from '../config/approvals';
import { argsAndEnvOf, authOf, isTransport } from '../config/servers-file';
import { ensureNodeReplDefaultServer } from '../manager/default-servers';
import { addServerIfMissing } from '../manager/servers';
import { confirmCommand, confirmGoogleHost } from './confirm';

export async function addServer(input: unknown): Promise<McpServerConfig> {
  const config = sanitizeAddServerInput(input);
  await ensureNodeReplDefaultServer();
  // The server starts in a folder of its own, where "./" would mean nothing.
  config.args &&= config.args.map((arg) => (arg.startsWith('./') ? resolve(getActiveWorkspace(), arg) : arg));
  // A command is asked about every time and no approval is recorded: `missingApproval` lets
  // entries without a `pluginId` pass, so it would not ask.
  if (config.transport === 'stdio') {
    await confirmCommand(config, 'Connector not added');
  } else if (missingApproval(config)) {
    await confirmGoogleHost(config, 'Connector not added');
    approve(config, 'host');
  }
  if (!addServerIfMissing(config)) throw new Error(`Connector "${config.id}" already exists`);
  return config;
}

export function sanitizeAddServerInput(input: unknown): McpServerConfig {
  if (!isRecord(input)) throw new Error('Connector config must be an object');
  const id = trimmedText(input.id);
  if (!id) throw new Error('Connector id is required (kebab-case)');
  // No colon is allowed, so an id from here cannot equal a plugin's, such as `acme:mail`.
  if (!/^[a-z0-9][a-z0-9-]*$/.test(id)) throw new Error('Connector id must be kebab-case (a-z, 0-9, -)');
  const transport = input.transport ?? impliedTransport(input);
  if (!isTransport(transport)) throw new Error('transport must be "stdio", "sse", or "streamable-http"');
  const auth = authOf(input.auth);
  // Enabled unless the input says a literal `false`.
  const config = { id, name: trimmedText(input.name) || id, transport, auth, enabled: input.enabled !== false };

  if (transport !== 'stdio') {
    const url = trimmedText(input.url);
    if (!url) throw new Error('sse transport requires a url');
    return { ...config, url };
  }
  if (auth !== 'none') throw new Error('stdio transport does not support hosted OAuth');
  const command = trimmedText(input.command);
  if (!command) throw new Error('stdio transport requires a command');
  return { ...config, command, ...argsAndEnvOf(input) };
}

/** The entries that servers publish for pasting have a `type` at most. */
function impliedTransport({ type, command, url }: Fields): unknown {
  // `http` is renamed, while `sse` or an unknown word passes through for the caller to judge.
  if (type) return type === 'http' ? 'streamable-http' : type;
  // A command wins over a url. With neither, the result is no transport, and the caller throws.
  return command ? 'stdio' : url && 'streamable-http';
}
