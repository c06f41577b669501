// People paste credentials into pull requests, and a read tool would hand them to the model's provider.

import { isRecord } from '#services/base';

export function redactPullRequestText(text: string): string {
  return text
    .replace(/\b(?:gh[opsu]|github_pat)_\w{20,}/g, '[REDACTED_GITHUB_TOKEN]')
    .replace(/\bBearer\s+[\w.~+/=-]{16,}/gi, 'Bearer [REDACTED]')
    .replace(/(Authorization\s*:\s*)\S+/gi, '$1[REDACTED]');
}

/** Redacts every text in a value, save the names of members. */
export function redactDeep(value: unknown): unknown {
  if (typeof value === 'string') return redactPullRequestText(value);
  if (Array.isArray(value)) return value.map(redactDeep);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, redactDeep(member)]));
}
