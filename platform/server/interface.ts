import { readFile } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import type { App } from '../contract';
import { DOCUMENT_DOMAIN } from './documents';
import { send, sendFile, setHeaders } from './responses';

/** For the built files, whose names change with their content. The browser keeps scripts in their compiled form. */
const KEEP = 'private, max-age=86400, immutable';

/** What the bridge script learns from its tag. `storage` is the saved local storage, as JSON. */
export type BridgeOptions = { mode: 'window' } | { mode: 'address'; storage: string };

/** Serves the built interface, with the bridge script ahead of its code but after the title, which must not wait for it. */
export async function respondWithInterface(app: App, bridge: BridgeOptions, url: URL, response: ServerResponse) {
  const built = join(app.path('app'), 'dist');
  setHeaders(response, {
    'Content-Security-Policy': contentPolicy(url),
    'Cross-Origin-Opener-Policy': 'same-origin',
    'Cross-Origin-Resource-Policy': 'same-origin',
    // The content policy does not cover this: the host name in a model's link could carry data out unclicked.
    'X-DNS-Prefetch-Control': 'off',
  });
  switch (url.pathname) {
    case '/': {
      const page = await readFile(join(built, 'ui', 'index.html'), 'utf8');
      return send(response, '.html', page.replace('</title>', `</title>${bridgeTag(bridge)}`));
    }
    case '/bridge.js':
      return sendFile(response, built, url.pathname);
    case '/icon.png':
      return sendFile(response, app.path('resources'), url.pathname);
    case '/about.json':
      return send(response, '.json', JSON.stringify({ name: app.name, version: app.version }));
    default:
      return sendFile(response, join(built, 'ui'), url.pathname, KEEP);
  }
}

function bridgeTag(options: BridgeOptions): string {
  const data = Object.entries({ ...options, platform: process.platform });
  const attributes = data.map(([name, value]) => `data-${name}="${encodeURIComponent(value)}"`);
  return `<script src="/bridge.js" ${attributes.join(' ')}></script>`;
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
