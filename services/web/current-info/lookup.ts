// What the lookups share. Their addresses are fixed, so they do not pass the guard.

import type { Fields } from '#bridge';
import { errorMessage, fieldsOf, withinLimit } from '#services/base';
import { getKey } from '#services/settings';
import { discardBody, REQUEST_TIMEOUT_MS } from '../net/guard';
import { encodeQuery, hidingKey, type Query, redactKey } from '../net/hosted';
import { network } from '../net/network';
import { KEY_NAMES } from './settings';

/** A failure begins with `asker`, such as "finance_quote (finnhub)". */
export async function fetchJsonWithTimeout(
  asker: string,
  address: string,
  query: Query,
  signal?: AbortSignal,
): Promise<Fields> {
  async function exchange(signal: AbortSignal) {
    const response = await network.fetch(`${address}?${encodeQuery(query)}`, { signal });
    if (response.ok) return fieldsOf(await response.json());
    discardBody(response);
    throw new Error(`HTTP ${response.status} ${response.statusText}`);
  }
  try {
    return await withinLimit(REQUEST_TIMEOUT_MS, signal, exchange, `Request timed out after ${REQUEST_TIMEOUT_MS}ms`);
  } catch (error) {
    throw new Error(`${asker} ${errorMessage(error) || 'Network error'}`);
  }
}

/** Hands `lookUp` the provider's key, and keeps the key out of whatever comes back. */
export async function withKey(
  tool: string,
  provider: keyof typeof KEY_NAMES,
  lookUp: (key: string) => Promise<string>,
): Promise<string> {
  const key = getKey(KEY_NAMES[provider]);
  if (!key) {
    throw new Error(`${tool} provider "${provider}" requires an API key. Configure it in Settings → Current Info.`);
  }
  return redactKey(await hidingKey(key, lookUp(key)), key);
}

export function fmtNum(value: unknown, digits = 2): string {
  return typeof value === 'number' && Number.isFinite(value) ? value.toFixed(digits) : 'n/a';
}
