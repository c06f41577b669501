// The token that opens the socket. A window of our own is handed it in memory. In the address mode it comes with the
// redirect that follows a redeemed key, and then lies in local storage, which no other port can read.

import { TOKEN_FRAGMENT, TOKEN_GLOBAL } from '../calls';

export const TOKEN_KEY = 'oskavel.bridge.token';

/** Answers whether the address held a token. */
export function takeTokenFromAddress(): boolean {
  if (!location.hash.startsWith(TOKEN_FRAGMENT)) return false;
  localStorage.setItem(TOKEN_KEY, location.hash.slice(TOKEN_FRAGMENT.length));
  history.replaceState(null, '', '/');
  return true;
}

export function pageToken(): string {
  return Reflect.get(window, TOKEN_GLOBAL) ?? localStorage.getItem(TOKEN_KEY) ?? '';
}
