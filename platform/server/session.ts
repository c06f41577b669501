import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

const KEY_LIFETIME_MS = 10 * 60_000;

export type Session = ReturnType<typeof createSession>;

/** The secrets that tell the main window from everyone else, and the one-time key that the address mode trades for them. */
export function createSession(port: number) {
  // Cookies know no ports: without the number, two instances would overwrite each other's.
  const cookie = { name: `oskavel-${port}`, value: randomSecret() };
  // The cookie alone must not open the socket: a browser writes it into its profile, where a command can read it,
  // and sends it to any other local server under our host name.
  const token = randomSecret();
  let key: { value: string; expiresAt: number } | undefined;
  return {
    cookie,
    token,
    hasCookie(request: IncomingMessage): boolean {
      const sent = request.headers.cookie?.split('; ') ?? [];
      return sent.some((pair) => isSame(pair, `${cookie.name}=${cookie.value}`));
    },
    isToken: (offered: string) => isSame(offered, token),
    /** The key issued before this one is void. */
    issueKey(): string {
      key = { value: randomSecret(), expiresAt: Date.now() + KEY_LIFETIME_MS };
      return key.value;
    },
    redeem(offered: string): 'accepted' | 'expired' | 'unknown' {
      if (!key || !isSame(offered, key.value)) return 'unknown';
      const inTime = Date.now() < key.expiresAt;
      key = undefined;
      return inTime ? 'accepted' : 'expired';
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
