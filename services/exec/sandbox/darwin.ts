/*
 * Writes the policy text for `sandbox-exec` and the command line that applies it. The text denies
 * everything first and then allows reading everywhere, writing below the listed folders, and the
 * network unless it is denied. A later rule wins over an earlier one, so the extra rules at the
 * end can override those built here.
 */
import { tmpdir } from 'node:os';
import type { Locator, NetworkPolicy, SandboxProfile, SandboxRequest } from './request';

export function applyDarwinProfile(request: SandboxRequest, locator: Locator): SandboxProfile | null {
  if (!locator('sandbox-exec')) return null;
  const { workspaceRoot, fsWritePaths, networkPolicy, extraRules = [] } = request.opts;
  const profile = [buildDarwinProfile(workspaceRoot, fsWritePaths, networkPolicy), ...extraRules].join('\n');
  return {
    cmd: 'sandbox-exec',
    args: ['-p', profile, '--', request.spawnCmd, ...request.spawnArgs],
    sandboxTier: 'darwin-sbx',
  };
}

export function buildDarwinProfile(
  workspaceRoot: string,
  fsWritePaths: string[] = [],
  networkPolicy: NetworkPolicy = 'open',
  tempDir = tmpdir(),
): string {
  const writable = new Set([workspaceRoot, tempDir, ...fsWritePaths].filter(Boolean));
  return [
    '(version 1)',
    '(deny default)',
    '(allow process*)',
    '(allow file-read*)',
    '(allow signal (target self))',
    '(allow ipc*)',
    '(allow mach-lookup)',
    ...[...writable].map((path) => `(allow file-write* (subpath ${sbplString(path)}))`),
    ...networkRules(networkPolicy),
  ].join('\n');
}

function networkRules(policy: NetworkPolicy): string[] {
  // No rule is needed, since `(deny default)` already covers the network.
  if (policy === 'deny') return [];
  if (policy === 'open') return ['(allow network*)'];
  // A line break would end the comment, and the rest would be read as rules.
  return ['(allow network*)', `;; allow-domains: ${policy.allowDomains.join(', ').replace(/[\r\n]/g, ' ')}`];
}

/**
 * An unescaped quote would end the string and turn the rest of a path into rules: `a"b` becomes
 * `a\"b`.
 */
function sbplString(text: string): string {
  return `"${text.replace(/["\\]/g, '\\$&')}"`;
}
