/*
 * Replies are built whole in memory: each path ends in `send`, which ends the response. Extra
 * headers must therefore be set before it runs; `writeHead` merges them and wins on a shared name.
 */
import { readFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { extname, join, sep } from 'node:path';

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
};

export function send(
  response: ServerResponse,
  extension: string,
  body: string | Buffer,
  status = 200,
  caching = 'no-store',
): void {
  response.writeHead(status, {
    'Content-Type': CONTENT_TYPES[extension] ?? 'application/octet-stream',
    'Cache-Control': caching,
    'Referrer-Policy': 'no-referrer',
    'X-Content-Type-Options': 'nosniff',
  });
  response.end(body);
}

export function refuse(response: ServerResponse, status: number, reason: string): void {
  send(response, '.txt', reason, status);
}

/** Sends the file that `urlPath` names below `folder`, and never one outside it. */
export async function sendFile(
  response: ServerResponse,
  folder: string,
  urlPath: string,
  caching?: string,
): Promise<void> {
  // Decoding precedes the join, so `..%2fprivate.txt` becomes a path beside `folder` and fails the
  // prefix test below. A malformed escape throws, and the promise rejects.
  const path = join(folder, decodeURIComponent(urlPath));
  // The separator keeps out a sibling folder whose name merely begins with this one's. An empty
  // file still counts as found, because an empty Buffer is truthy.
  const content = path.startsWith(folder + sep) && (await readFile(path).catch(() => undefined));
  if (content) send(response, extname(path), content, 200, caching);
  else refuse(response, 404, 'Not found');
}

export function setHeaders(response: ServerResponse, headers: Record<string, string>): void {
  for (const [name, value] of Object.entries(headers)) response.setHeader(name, value);
}
