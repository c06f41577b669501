import { readFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import type { App } from '../contract';
import { DOCUMENT_DOMAIN } from './documents';
import { send, sendFile, setHeaders } from './responses';

export type PageMode = 'window' | 'address';

/** Serves the built interface, with the bridge script ahead of its code. */
export async function respondWithInterface(app: App, mode: PageMode, url: URL, response: ServerResponse) {
  const built = join(app.path('app'), 'dist');
  setHeaders(response, {
    'Content-Security-Policy': contentPolicy(url),
    'Cross-Origin-Opener-Policy': 'same-origin',
    'Cross-Origin-Resource-Policy': 'same-origin',
  });
  switch (url.pathname) {
    case '/': {
      const page = await readFile(join(built, 'ui', 'index.html'), 'utf8');
      const bridge = `<script src="/bridge.js" data-platform="${process.platform}" data-mode="${mode}"></script>`;
      return send(response, '.html', page.replace('<head>', `<head>${bridge}`));
    }
    case '/bridge.js':
      return sendFile(response, built, url.pathname);
    case '/icon.png':
      return sendFile(response, app.path('resources'), url.pathname);
    case '/about.json':
      return send(response, '.json', JSON.stringify({ name: app.name, version: app.version }));
    default:
      return sendFile(response, join(built, 'ui'), url.pathname);
  }
}

/** Nothing that a model's answer names may call out, be it only a picture. */
function contentPolicy({ host, port }: URL): string {
  return [
    "default-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    `connect-src 'self' ws://${host}`,
    `frame-src http://*.${DOCUMENT_DOMAIN}:${port}`,
    "frame-ancestors 'none'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ');
}
