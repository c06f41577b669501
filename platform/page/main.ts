// The bridge script. The server puts it at the head of the interface's page, before any of the interface's code.

import { createApi } from '#bridge';
import { pushEvent, sendRequest } from '../calls';
import { serveBrowserView } from './browser-view';
import { connectToBackEnd } from './connection';
import { serveDialogs } from './dialogs';
import { serveDocuments } from './documents';
import { trackFilePaths } from './file-paths';
import { guardPage } from './guards';
import { keepStorage } from './saved-storage';
import { serveDesktop } from './services';
import { takeTokenFromAddress } from './token';

const INTERFACE_HOSTNAME = /^oskavel(-[0-9a-f]+)?\.localhost$/;

function startBridge(): void {
  const { platform = '', mode, storage = '' } = document.currentScript?.dataset ?? {};
  /** False in the address mode, where the page is a tab of a browser that the back end does not control. */
  const inOwnWindow = mode === 'window';
  const isNewlyAdmitted = takeTokenFromAddress();
  const link = connectToBackEnd(() => cancelDialogs());
  const cancelDialogs = serveDialogs(link);
  if (!inOwnWindow) keepStorage(link, isNewlyAdmitted ? JSON.parse(decodeURIComponent(storage)) : {});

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
  serveBrowserView(link);
}

if (window.top === window && INTERFACE_HOSTNAME.test(location.hostname)) startBridge();
