// The back end's half of `getPathForFile` (page/file-paths.ts). No page may know where a file lies: our own browser
// tells it over the protocol, and from any other the page sends a copy.

import { randomUUID } from 'node:crypto';
import type { InterfaceBrowser } from '../chromium';
import { ignoreFailure, type Session } from '../chromium/pipe';
import type { Link } from '../link';
import { beginUpload, continueUpload, findHeldPaths, HELD_FILES } from './calls';
import { createUploads } from './uploads';

/** Without a browser, this is the address mode. */
export function serveFilePaths(page: Link, temp: string, findBrowser: () => InterfaceBrowser | undefined): void {
  const uploads = createUploads(temp);
  page.answer(beginUpload, uploads.begin);
  page.answer(continueUpload, uploads.append);
  page.answer(findHeldPaths, async (count) => {
    const session = await findBrowser()?.mainSession();
    return session ? heldPaths(session, count) : [];
  });
}

async function heldPaths(session: Session, count: number): Promise<string[]> {
  const objectGroup = randomUUID();
  async function pathAt(index: number): Promise<string> {
    const { result } = await session.send('Runtime.evaluate', { expression: `${HELD_FILES}[${index}]`, objectGroup });
    return (await session.send('DOM.getFileInfo', { objectId: result.objectId ?? '' })).path;
  }
  const paths = await Promise.all(Array.from({ length: count }, (_, index) => pathAt(index).catch(() => '')));
  ignoreFailure(session.send('Runtime.releaseObjectGroup', { objectGroup }));
  return paths;
}
