// Documents that may hold anything (artifacts, the splash). Each has a random origin of its own, which serves that
// document and the vendor scripts and nothing else. Only who was told the address can ask for it.

import { randomBytes } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import { pathToFileURL } from 'node:url';
import type { Off } from '#bridge';
import { documentFrame } from '../document-frame';
import { refuse, send, sendFile, setHeaders } from './responses';

export const DOCUMENT_DOMAIN = 'oskavel-artifact.localhost';
/** Another site than the document's, so that a window stays alive around a document that hangs. */
const WINDOW_DOMAIN = 'oskavel-window.localhost';
const VENDOR_PATH = '/vendor/';

/** No content policy stops a preconnect, a name look-up or WebRTC. */
const DOCUMENT_HEADERS = {
  'Connection-Allowlist': '(response-origin); webrtc=block',
  'X-DNS-Prefetch-Control': 'off',
};

/** A courtesy, no barrier: the browser blocks a navigation anyway, but puts its error page in the document's place. */
const STAY_SCRIPT = `<script>window.navigation?.addEventListener('navigate', (event) => {
  if (!event.destination.sameDocument && event.navigationType !== 'reload') event.preventDefault();
});document.currentScript.remove()</script>`;
const DOCTYPE = /^(?:\s*<!doctype[^>]*>)?/i;

export interface ServedDocument {
  url: string;
  withdraw: Off;
}

export function createDocuments(port: number, vendorFolder: string) {
  const byOrigin = new Map<string, { html: string; headers: Record<string, string> }>();
  // Documents name vendor scripts by file address, which a served page may not load.
  const vendorPrefix = `${pathToFileURL(vendorFolder)}/`;

  function publish(domain: string, html: string, headers: Record<string, string>): ServedDocument {
    const origin = `http://${randomBytes(16).toString('hex')}.${domain}:${port}`;
    byOrigin.set(origin, { html, headers });
    return { url: `${origin}/`, withdraw: () => void byOrigin.delete(origin) };
  }

  function serve(html: string): ServedDocument {
    const served = html.replaceAll(vendorPrefix, VENDOR_PATH).replace(DOCTYPE, (doctype) => doctype + STAY_SCRIPT);
    return publish(DOCUMENT_DOMAIN, served, DOCUMENT_HEADERS);
  }

  function serveFramed(html: string, title: string): ServedDocument {
    const inner = serve(html);
    const page = `<!doctype html><title>${title.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</title>
      <body style="margin:0;height:100vh">${documentFrame(inner.url)}`;
    const outer = publish(WINDOW_DOMAIN, page, {
      'Content-Security-Policy': `default-src 'none'; style-src 'unsafe-inline'; frame-src ${inner.url}`,
    });
    return {
      url: outer.url,
      withdraw() {
        inner.withdraw();
        outer.withdraw();
      },
    };
  }

  return {
    serve,
    serveFramed,
    has: (origin: string) => byOrigin.has(origin),
    async respond({ origin, pathname }: URL, response: ServerResponse): Promise<void> {
      const { html = '', headers = {} } = byOrigin.get(origin) ?? {};
      setHeaders(response, headers);
      if (pathname === '/') send(response, '.html', html);
      else if (pathname.startsWith(VENDOR_PATH))
        await sendFile(response, vendorFolder, pathname.slice(VENDOR_PATH.length));
      // A link within the document leads nowhere, and this status leaves the document standing.
      else refuse(response, 204, '');
    },
  };
}
