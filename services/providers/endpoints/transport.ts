// How requests travel to a provider, and how its key is kept from travelling anywhere else.

import { APIError } from 'openai';

/** Ends the wait for a dead connection when the caller has no signal. Large models do think for minutes. */
export const REQUEST_TIMEOUT_MS = 10 * 60_000;

/** For key tests and model lists, which the user waits for and which need no thinking. */
export const QUICK_TIMEOUT_MS = 30_000;

/** A shorter key is a stand-in for a local server, and may well occur in the words of a message. */
const MIN_SECRET_CHARS = 8;

/** Where Node keeps the connections of `fetch`, under a name that it shares with the undici package. */
const NODE_DISPATCHER = Symbol.for('undici.globalDispatcher.1');

/** Left alone, `fetch` gives up after five silent minutes, whatever time-out the client was given. */
const patientDispatcher = {
  dispatch(request: object, handler: unknown): boolean {
    const limits = { headersTimeout: REQUEST_TIMEOUT_MS, bodyTimeout: REQUEST_TIMEOUT_MS };
    return Reflect.get(globalThis, NODE_DISPATCHER).dispatch({ ...request, ...limits }, handler);
  },
};

export function providerFetch(url: string | URL | Request, init?: RequestInit): Promise<Response> {
  // On a redirect to another host `fetch` drops a bearer token, but takes any other header along.
  const redirect = new Headers(init?.headers).has('x-api-key') ? 'manual' : 'follow';
  return fetch(url, { ...init, redirect, dispatcher: patientDispatcher } as RequestInit);
}

/**
 * Takes the key out of the error, which is about to be shown, stored and logged. Providers quote the key that
 * they refuse, and Node quotes one that is no valid header.
 */
export function hideKey(error: unknown, key: string | null): void {
  const secret = key?.trim() ?? '';
  if (secret.length < MIN_SECRET_CHARS || !(error instanceof Error) || !error.message.includes(secret)) return;
  error.stack = error.stack?.replaceAll(secret, '[key]');
  error.message = error.message.replaceAll(secret, '[key]');
  // The provider's own error object, which the message was made from.
  if (error instanceof APIError) Object.assign(error, { error: undefined });
}
