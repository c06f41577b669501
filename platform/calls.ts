import type { Bounds, IpcResult } from '#bridge';
import { linkCall } from './link';

export const INTERFACE_HOSTNAME = 'oskavel.localhost';
export const SOCKET_PATH = '/socket';

// Answered by the back end.
export const sendRequest = linkCall<[channel: string, ...args: unknown[]], IpcResult>('request');
export const reportFocus = linkCall<[focused: boolean]>('focus');
export const reportRefusal = linkCall<[what: 'open-request' | 'navigate', url: string]>('refusal');

// Answered by the page.
export const pushEvent = linkCall<[channel: string, payload: unknown]>('event');
export const reloadPage = linkCall<[]>('reload');
export const writeClipboard = linkCall<[text: string]>('clipboard');
/** Answers, once the notification is gone, whether it was clicked. */
export const showNotification = linkCall<[title: string, body: string], boolean>('notification');
export const placeDocument = linkCall<[bounds: Bounds]>('place-document');
/** Without an address, the document view is emptied and hidden. */
export const showDocument = linkCall<[url?: string]>('show-document');
export const openDocumentWindow = linkCall<[url: string, width: number, height: number]>('open-document-window');
