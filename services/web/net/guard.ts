// Every request whose address a model or a web page can influence passes here. It may reach public internet
// addresses only: not the user's own machine, the local network or a cloud's metadata service.

import type { LookupAddress } from 'node:dns';
import { isIP } from 'node:net';
import { capText, errorMessage, withinLimit } from '#services/base';
import { whyNotPublic } from './addresses';
import { network } from './network';

export const REQUEST_TIMEOUT_MS = 15_000;
const MAX_REDIRECTS = 5;
const QUOTED_CHARS = 120;

/** Begins the one refusal that may be gone at the next try. */
export const DNS_LOOKUP_FAILED = 'DNS lookup failed for ';
/** Begins the message of a request that ran out of time. Research looks for "abort" or "timeout" in it. */
const REQUEST_TIMED_OUT = 'Request aborted: timeout after ';

export class UnsafeUrlError extends Error {
  override name = 'UnsafeUrlError';
}

export interface GuardedRequest extends RequestInit {
  /** The origin of a server that the user has entered. It alone need not be public. */
  trustedOrigin?: string;
}

/** The parsed URL, with the addresses that were found public. A connection must use these and no others. */
export async function assertPublicUrl(
  rawUrl: string,
  trustedOrigin?: string,
): Promise<{ url: URL; addresses?: LookupAddress[] }> {
  const url = URL.parse(rawUrl) ?? refuse(`Invalid URL: ${capText(rawUrl, QUOTED_CHARS)}`);
  if (!isWebUrl(url)) refuse(`Refused URL scheme ${url.protocol}; only http and https are allowed`);
  if (url.origin === trustedOrigin) return { url };

  // The parser has refused an empty host, and has rewritten hosts such as 2130706433 and 0x7f.1 as 127.0.0.1.
  const host = url.hostname.replace(/^\[|\]$/g, '');
  const family = isIP(host);
  if (family) {
    const reason = whyNotPublic(host);
    if (reason) refuse(`Refused: ${host} is ${reason}`);
    return { url, addresses: [{ address: host, family }] };
  }

  const addresses = await network
    .lookup(host)
    .catch((error) => refuse(`${DNS_LOOKUP_FAILED}${host}: ${errorMessage(error)}`));
  if (addresses.length === 0) refuse(`DNS returned no addresses for ${host}`);
  for (const { address } of addresses) {
    const reason = whyNotPublic(address);
    if (reason) refuse(`Refused: ${host} resolved to ${address} (${reason})`);
  }
  return { url, addresses };
}

export function isWebUrl({ protocol }: URL): boolean {
  return protocol === 'http:' || protocol === 'https:';
}

/** Follows redirects by hand and checks each. Every hop repeats the method, headers and body. */
export async function safeFetch(rawUrl: string, { trustedOrigin, ...init }: GuardedRequest = {}): Promise<Response> {
  let next = rawUrl;
  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    const { url, addresses } = await assertPublicUrl(next, trustedOrigin);
    const response = await network.fetch(url.href, { ...init, redirect: 'manual' }, addresses);
    const location = response.headers.get('location');
    if (response.status < 300 || response.status >= 400 || !location) return response;
    discardBody(response);
    // Servers also write addresses unescaped. Each character of a header is one byte, whatever the encoding.
    const target = location.replace(/[\x80-\xff]/g, (byte) => `%${byte.charCodeAt(0).toString(16)}`);
    next =
      URL.parse(target, url.href)?.href ??
      refuse(`Invalid redirect target from ${url.href}: ${capText(location, QUOTED_CHARS)}`);
  }
  refuse(`Too many redirects (>${MAX_REDIRECTS}) starting at ${rawUrl}`);
}

/** `safeFetch` with one time limit for name resolution, every hop and `read`, since a body may trickle for ever. */
export function fetchWithTimeout<Result>(
  url: string,
  request: GuardedRequest,
  read: (response: Response) => Promise<Result>,
): Promise<Result> {
  const exchange = async (signal: AbortSignal) => {
    const response = await safeFetch(url, { ...request, signal });
    return read(response).finally(() => discardBody(response));
  };
  const message = `${REQUEST_TIMED_OUT}${REQUEST_TIMEOUT_MS} ms`;
  return withinLimit(REQUEST_TIMEOUT_MS, request.signal ?? undefined, exchange, message);
}

/** The first `maxBytes` as UTF-8, whatever character set is declared. The rest is never downloaded. */
export async function readCappedBody(response: Response, maxBytes: number): Promise<string> {
  return new TextDecoder().decode(await readCappedBytes(response, maxBytes));
}

export async function readCappedBytes({ body }: Response, maxBytes: number): Promise<Uint8Array> {
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of body ?? []) {
    chunks.push(chunk);
    bytes += chunk.length;
    if (bytes >= maxBytes) break;
  }
  return Buffer.concat(chunks, Math.min(bytes, maxBytes));
}

/** A body that nobody reads holds its connection. */
export function discardBody({ body }: Response): void {
  body?.cancel().catch(() => {});
}

function refuse(message: string): never {
  throw new UnsafeUrlError(message);
}
