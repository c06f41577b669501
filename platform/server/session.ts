import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

const KEY_LIFETIME_MS = 10 * 60_000;

export type Session = ReturnType<typeof createSession>;

/** The secret that marks the main window's browser, and the one-time key that the address mode trades for it. */
export function createSession(port: number) {
  // Cookies know no ports: without the number, two instances would overwrite each other's.
  const cookie = { name: `oskavel-${port}`, value: randomSecret() };
  let key: { value: string; expiresAt: number } | undefined;
  const marks = new Set<string>();
  let expectsNewMark = false;
  return {
    cookie,
    admits(request: IncomingMessage): boolean {
      const sent = request.headers.cookie?.split('; ') ?? [];
      return sent.some((pair) => isSame(pair, `${cookie.name}=${cookie.value}`));
    },
    /**
     * The user's own browser also sends the cookie to any other local server that it visits under our host name.
     * Local storage does belong to the port, so the page keeps a random mark there, and only the mark that follows
     * a redeemed key is let in.
     */
    admitsMark(mark: string): boolean {
      if (expectsNewMark) marks.add(mark);
      expectsNewMark = false;
      return marks.has(mark);
    },
    /** The key issued before this one is void. */
    issueKey(): string {
      key = { value: randomSecret(), expiresAt: Date.now() + KEY_LIFETIME_MS };
      return key.value;
    },
    redeem(offered: string): 'accepted' | 'expired' | 'unknown' {
      if (!key || !isSame(offered, key.value)) return 'unknown';
      expectsNewMark = Date.now() < key.expiresAt;
      key = undefined;
      return expectsNewMark ? 'accepted' : 'expired';
    },
  };
}

function randomSecret(): string {
  return randomBytes(32).toString('hex');
}

function isSame(offered: string, secret: string): boolean {
  const [a, b] = [Buffer.from(offered), Buffer.from(secret)];
  return a.length === b.length && timingSafeEqual(a, b);
}
