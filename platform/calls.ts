import type { Bounds, IpcResult } from '#bridge';
import { linkCall } from './link';

export const SOCKET_PATH = '/socket';
/** Takes a file as the body and its name in this header, and answers the path of the copy. */
export const UPLOAD = { path: '/upload', nameHeader: 'x-file-name' };
/** The global under which a window of our own finds the token that opens the socket. */
export const TOKEN_GLOBAL = 'oskavelToken';
/** In the address mode, the page that has redeemed a key finds the token in its address, after this. */
export const TOKEN_FRAGMENT = '#token=';
/** The global under which the page keeps the files whose paths it is asking for. */
export const HELD_FILES = 'oskavelHeldFiles';

// Answered by the back end.
export const sendRequest = linkCall<[channel: string, ...args: unknown[]], IpcResult>('request');
export const reportFocus = linkCall<[focused: boolean]>('focus');
export const reportRefusal = linkCall<[what: 'open-request' | 'navigate', url: string]>('refusal');
/** A file that lies nowhere on the disk has the path "". */
export const findHeldPaths = linkCall<[count: number], string[]>('held-paths');
export const saveStorage = linkCall<[items: Record<string, string>]>('save-storage');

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
