/*
 * Turns the entries of a plugin's connector file into server configurations that carry the
 * plugin's id. An entry without an id or a known transport is dropped, and its neighbours stay.
 */
import { join } from 'node:path';
import type { McpServerConfig } from '#bridge';
import { asString, errorCode, isRecord, listOf, readJsonFile, trimmedText } from '#services/base';
import { argsAndEnvOf, authOf, isTransport } from './servers-file';

/** The servers that a plugin's connectors.json names. A file that cannot be read costs only that plugin's. */
export function readPluginConnectors(pluginId: string, rootPath: string): McpServerConfig[] {
  const path = join(rootPath, 'connectors.json');
  try {
    return listOf(readJsonFile(path)).flatMap((connector) => toConfig(pluginId, connector) ?? []);
  } catch (error) {
    // A plugin need not have this file, so only other failures are logged.
    if (errorCode(error) !== 'ENOENT') console.warn('[mcp] failed to read plugin connectors at', path, error);
    return [];
  }
}

function toConfig(pluginId: string, connector: unknown): McpServerConfig | undefined {
  if (!isRecord(connector) || !asString(connector.id) || !isTransport(connector.transport)) return undefined;
  // Keeps plugins apart: `mail` of the plugin `acme` becomes `acme:mail`.
  const id = `${pluginId}:${connector.id}`;
  const { transport, name, auth, url, command } = connector;
  // Approvals hash the JSON of this object. A field added, renamed or reordered makes earlier
  // approvals of plugin commands lapse.
  const config = { id, name: trimmedText(name) || id, transport, auth: authOf(auth), enabled: true, pluginId };
  if (transport !== 'stdio') return typeof url === 'string' ? { ...config, url } : config;
  return typeof command === 'string' ? { ...config, command, ...argsAndEnvOf(connector) } : config;
}
