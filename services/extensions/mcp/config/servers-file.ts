// mcp-servers.json, which people edit by hand. A file that is broken stays as it is: every write loads it first.

import type { McpServerConfig } from '#bridge';
import { errorCode, isRecord, readJsonFile, trimmedText, userDataPath, writeJsonAtomic } from '#services/base';

/** An exact version, so that nothing new runs unasked. With another one, check the registry's destructive tools. */
const BROWSER_SERVER_PACKAGE = '@playwright/mcp@0.0.86';

export function getConfigPath(): string {
  return userDataPath('mcp-servers.json');
}

/**
 * The approvals treat the host of each `url` here as known: a server added to this list gets the
 * Google token without a question.
 */
export function getDefaultConfigs(): McpServerConfig[] {
  const google = { transport: 'sse', auth: 'google-oauth', enabled: true } as const;
  return [
    { id: 'gmail', name: 'Gmail', url: 'https://gmailmcp.googleapis.com/mcp/sse', ...google },
    { id: 'drive', name: 'Google Drive', url: 'https://drivemcp.googleapis.com/mcp/sse', ...google },
    {
      id: 'chrome',
      name: 'Chrome (Playwright)',
      transport: 'stdio',
      command: 'npx',
      args: [BROWSER_SERVER_PACKAGE, '--browser', 'chromium'],
      auth: 'none',
      enabled: true,
    },
  ];
}

export function loadConfigs(path = getConfigPath()): McpServerConfig[] {
  let configs: unknown;
  try {
    configs = readJsonFile(path);
  } catch (error) {
    // Only a missing file yields the defaults. Were a syntax error to do so too, the save below
    // would overwrite what the user typed.
    if (errorCode(error) !== 'ENOENT') throw error;
    const defaults = getDefaultConfigs();
    saveConfigs(defaults, path);
    return defaults;
  }
  // Valid JSON may still hold unusable entries. Throwing here keeps a caller from saving over
  // them.
  validateConfigs(configs);
  return configs;
}

export function saveConfigs(configs: McpServerConfig[], path = getConfigPath()): void {
  // Checked before writing, because an invalid list on disk would make every later load throw.
  validateConfigs(configs);
  // An entry's `env` may hold tokens.
  writeJsonAtomic(path, configs, { mode: 0o600 });
}

export function validateConfigs(value: unknown): asserts value is McpServerConfig[] {
  if (!Array.isArray(value)) throw new Error('MCP configuration must be an array');
  // The entries are checked first, so that reading `id` cannot fail on a null. Ids `a`, `b`, `a`
  // make a set of 2 for 3 entries, which is refused.
  if (!value.every(isValidEntry) || new Set(value.map(({ id }) => id)).size < value.length) {
    throw new Error('Invalid or duplicate MCP server configuration; original file preserved');
  }
}

function isValidEntry(entry: unknown): boolean {
  if (!isRecord(entry)) return false;
  // The defaults stand in for absent fields only: `args: null` stays null and fails below.
  const { id, name, transport, auth, enabled, command, url, args = [], env = {} } = entry;
  // The transport decides which address is required: a command for stdio, a url for the others.
  // `authOf` turns unknown values into `none`, so comparing its answer with the input refuses a
  // misspelled or absent `auth`.
  return (
    [id, name, transport === 'stdio' ? command : url].every((text) => trimmedText(text) !== '') &&
    isTransport(transport) &&
    authOf(auth) === auth &&
    typeof enabled === 'boolean' &&
    Array.isArray(args) &&
    isRecord(env) &&
    [...args, ...Object.values(env)].every(isText)
  );
}

export function isTransport(value: unknown): value is McpServerConfig['transport'] {
  return value === 'stdio' || value === 'sse' || value === 'streamable-http';
}

export function authOf(value: unknown): McpServerConfig['auth'] {
  // Lenient for entries from outside: whatever is unknown means no sign-in.
  return value === 'oauth' || value === 'google-oauth' ? value : 'none';
}

/** The arguments and the environment of an entry from outside, without what is not text. */
export function argsAndEnvOf({ args, env }: { args?: unknown; env?: unknown }): Pick<McpServerConfig, 'args' | 'env'> {
  const hasText = (variable: [string, unknown]): variable is [string, string] => isText(variable[1]);
  // An absent field stays absent instead of becoming undefined. From `['a', 5, 'b']` the arguments
  // `['a', 'b']` remain.
  return {
    ...(Array.isArray(args) && { args: args.filter(isText) }),
    ...(isRecord(env) && { env: Object.fromEntries(Object.entries(env).filter(hasText)) }),
  };
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}
