// The checks that every OAuth sign-in with a loopback callback needs, whoever the provider is.
import { randomBytes, timingSafeEqual } from 'node:crypto';

const STATE_BYTE_LEN = 24;

export interface OAuthSession {
  /** What is sent as the `state` parameter. */
  readonly state: string;
  /** Whether a received state is the one that was sent. True at most once, so that a callback cannot be replayed. */
  verify(received: unknown): boolean;
}

type OAuthCallbackOutcome =
  | { kind: 'denied'; httpStatus: 200; reason: string }
  | { kind: 'missing-code'; httpStatus: 400; reason: string }
  | { kind: 'state-mismatch'; httpStatus: 400; reason: string }
  | { kind: 'success'; code: string };

const generateOAuthState = () => randomBytes(STATE_BYTE_LEN).toString('base64url');

export function createOAuthSession(): OAuthSession {
  const state = generateOAuthState();
  let consumed = false;
  return {
    state,
    verify(received) {
      if (consumed || typeof received !== 'string') return false;
      const [expected, actual] = [Buffer.from(state), Buffer.from(received)];
      consumed = expected.length === actual.length && timingSafeEqual(expected, actual);
      return consumed;
    },
  };
}

/** Judges a request to the callback server. The state counts only for one that carries a code and no error. */
export function validateOAuthCallback({ searchParams }: URL, session: OAuthSession): OAuthCallbackOutcome {
  const error = searchParams.get('error');
  if (error) return { kind: 'denied', httpStatus: 200, reason: error };
  const code = searchParams.get('code');
  if (!code) return { kind: 'missing-code', httpStatus: 400, reason: 'Missing authorization code' };
  if (session.verify(searchParams.get('state'))) return { kind: 'success', code };
  const reason = 'OAuth state mismatch — possible CSRF attempt or stale callback';
  return { kind: 'state-mismatch', httpStatus: 400, reason };
}
