import type { LookupAddress } from 'node:dns';
import { lookup } from 'node:dns/promises';
import type { LookupFunction } from 'node:net';

export interface Network {
  /** Every address of a host name, as the operating system resolves it. */
  lookup(host: string): Promise<LookupAddress[]>;
  /** Checks nothing. With `addresses` it connects to one of them, and the host name is not resolved again. */
  fetch(url: string, init?: RequestInit, addresses?: LookupAddress[]): Promise<Response>;
}

/** The one way of the web tools and of research to the internet. Tests replace its members; see `#tests/internet`. */
export const network: Network = {
  lookup: (host) => lookup(host, { all: true }),
  fetch: (url, init, addresses) => (addresses ? fetchFrom(addresses, url, init) : fetch(url, init)),
};

async function fetchFrom(addresses: LookupAddress[], url: string, init?: RequestInit): Promise<Response> {
  // Loaded on demand, to keep it out of the start. Its own `fetch` suits its agent on every version of Node.
  // In the built program, a CommonJS package that is loaded so has only its default export.
  const { default: undici } = await import('undici');
  // Sockets expect a resolver to answer later; with `autoSelectFamily` they always ask for the whole list.
  const lookup: LookupFunction = (_host, _options, answer) => setImmediate(answer, null, addresses);
  const dispatcher = new undici.Agent({ connect: { lookup, autoSelectFamily: true } });
  try {
    return (await undici.fetch(url, { ...(init as object), dispatcher })) as unknown as Response;
  } finally {
    // This waits until the body has been read or cancelled.
    void dispatcher.close();
  }
}
