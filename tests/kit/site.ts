import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';

/** Web pages on localhost, by path: markup, or a function that answers for itself. Any other path is an empty page. */
export async function startSite(pages: Record<string, string | RequestListener>) {
  const requested: string[] = [];
  const server = createServer((request, response) => {
    requested.push(request.url!);
    const page = pages[request.url!.split('?')[0]!] ?? '';
    response.setHeader('Content-Type', 'text/html; charset=utf-8');
    if (typeof page === 'string') response.end(`<!doctype html>${page}`);
    else page(request, response);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    origin: `http://localhost:${(server.address() as AddressInfo).port}`,
    requested,
    close(): void {
      server.close();
      server.closeAllConnections();
    },
  };
}

export type Site = Awaited<ReturnType<typeof startSite>>;

/** Refuses connections: no test can be given a port this low, and the browser does not block it as unsafe. */
export const DEAD_ADDRESS = 'http://localhost:2/';
