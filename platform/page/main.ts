// The bridge script. The server puts it at the head of the interface's page, before any of the interface's code.

import { createApi } from '#bridge';
import { INTERFACE_HOSTNAME, pushEvent, sendRequest } from '../calls';
import { connectToBackEnd } from './connection';
import { serveDialogs } from './dialogs';
import { serveDocuments } from './documents';
import { trackFilePaths } from './file-paths';
import { guardPage } from './guards';
import { serveDesktop } from './services';

function startBridge(): void {
  const { platform = '', mode } = document.currentScript?.dataset ?? {};
  /** False in the address mode, where the page is a tab of a browser that the back end does not control. */
  const inOwnWindow = mode === 'window';
  const link = connectToBackEnd(() => cancelDialogs());
  const cancelDialogs = serveDialogs(link);

  const { api, deliver } = createApi({
    platform,
    send: (channel, args) => link.call(sendRequest, channel, ...args),
    getPathForFile: trackFilePaths(link, inOwnWindow),
  });
  link.answer(pushEvent, deliver);
  Object.defineProperty(window, 'api', { value: api, enumerable: true });

  guardPage(link, inOwnWindow);
  serveDesktop(link);
  serveDocuments(link);
}

if (window.top === window && location.hostname === INTERFACE_HOSTNAME) startBridge();
