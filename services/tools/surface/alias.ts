import { sha256Hex } from '#services/base';

/** Strict providers refuse the whole request when one tool's name is outside this form. */
const ACCEPTED_NAME = /^[\w-]{1,64}$/;

/** Every round, and every call of an MCP tool, asks for all of them again. */
const aliases = new Map<string, string>();

/** The name under which providers see a tool: its id, or an alias of at most 64 characters when they would refuse that. */
export function providerToolName(id: string): string {
  if (ACCEPTED_NAME.test(id)) return id;
  const alias = aliases.get(id) ?? `${id.replace(/[^\w-]/gu, '_').slice(0, 55)}_${sha256Hex(id).slice(0, 8)}`;
  aliases.set(id, alias);
  return alias;
}
