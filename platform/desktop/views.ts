// The page holds what a view shows and where. After a reload it is empty, until the panel that owns it asks again.

import { readFileSync } from 'node:fs';
import { openDocumentWindow, placeDocument, showDocument } from '../calls';
import type { DocumentView, Views, Windows } from '../contract';
import type { LoopbackServer } from '../server';
import type { ServedDocument } from '../server/documents';
import type { MainPage } from '../server/page';

export function createViews(
  page: MainPage,
  windows: Windows,
  findServer: () => LoopbackServer | undefined,
): Omit<Views, 'browser'> {
  function server(): LoopbackServer {
    const found = findServer();
    if (!found) throw new Error('Nothing can be shown in a run without an interface');
    return found;
  }

  return {
    document(): DocumentView {
      let served: ServedDocument | undefined;
      function show(next?: ServedDocument): void {
        served?.withdraw();
        served = next;
        page.tell(showDocument, next?.url);
      }
      return {
        show: (path) => show(server().serveDocument(readFileSync(path, 'utf8'))),
        setBounds: (bounds) => page.tell(placeDocument, bounds),
        hide: () => show(),
      };
    },

    async documentWindow(path, options) {
      if (windows.canOpen()) return windows.create({ ...options, bridge: false }).loadFile(path);
      // Nobody tells when the user closes a pop-up, so its document is served until the program ends.
      const served = server().serveFramed(readFileSync(path, 'utf8'), options.title);
      await page.call(openDocumentWindow, served.url, options.width, options.height).catch((error) => {
        served.withdraw();
        throw error;
      });
    },
  };
}
