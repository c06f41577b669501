// What the user must accept before a server is connected: the command that a plugin wants to run, and a host that
// wants the Google token. An approval holds for exactly what was accepted, so a change asks again.

import type { McpServerConfig } from '#bridge';
import {
  listOf,
  mayCarryToken,
  readJsonGuarded,
  resourcePath,
  sha256Hex,
  userDataPath,
  writeJsonAtomic,
} from '#services/base';
import { readPluginConnectors } from './plugin-connectors';
import { getDefaultConfigs } from './servers-file';

export type Approval = 'command' | 'host';

export function missingApproval(config: McpServerConfig): Approval | undefined {
  if (config.transport === 'stdio') return isCommandApproved(config) ? undefined : 'command';
  if (config.auth !== 'google-oauth') return undefined;
  const host = googleTokenHost(config);
  const isKnown = getDefaultConfigs().some(({ url }) => url && new URL(url).host === host);
  return isKnown || approved('host').includes(host) ? undefined : 'host';
}

export function approve(config: McpServerConfig, approval: Approval): void {
  const accepted = approval === 'command' ? hashOf(config) : googleTokenHost(config);
  writeJsonAtomic(approvalsPath(), { ...readApprovals(), [approval]: [...approved(approval), accepted] });
}

/** Throws for an address to which the token would travel in the clear. */
export function googleTokenHost({ url = '' }: McpServerConfig): string {
  const address = new URL(url);
  if (mayCarryToken(address)) return address.host;
  throw new Error('The Google token is only sent over https.');
}

/** The entries of the user's own file, and those that ship with the program, need no approval. */
function isCommandApproved(config: McpServerConfig): boolean {
  if (config.pluginId === undefined) return true;
  const shipped = readPluginConnectors(config.pluginId, resourcePath('plugins', config.pluginId));
  return [...shipped.map(hashOf), ...approved('command')].includes(hashOf(config));
}

const hashOf = (config: McpServerConfig) => sha256Hex(JSON.stringify(config));
const approvalsPath = () => userDataPath('mcp-approvals.json');
const readApprovals = () => readJsonGuarded(approvalsPath()).value ?? {};
const approved = (approval: Approval) => listOf(readApprovals()[approval]);
