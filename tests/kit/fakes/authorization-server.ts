/*
 * Plays an OAuth server in memory: a URL and a body go in, and a status with JSON or a redirect
 * comes out. A client registers first, then is sent back with a code, then trades that code for an
 * access token. The sets and the map carry what one step leaves for the next, and the caller can
 * read or change the clients and tokens.
 */
import { createHash, randomUUID } from 'node:crypto';

interface Answer {
  status: number;
  json?: object;
  location?: string;
}

/** The OAuth routes of a hosted MCP server. Its user agrees at once, and it checks what a real one checks. */
export function createAuthorizationServer() {
  const clients = new Set<string>();
  /** By authorization code. */
  const challenges = new Map<string, string>();
  /** The access tokens that are valid. */
  const tokens = new Set<string>();

  function register(metadata: object): Answer {
    const client_id = randomUUID();
    clients.add(client_id);
    return { status: 201, json: { ...metadata, client_id } };
  }

  function authorize(query: URLSearchParams): Answer {
    const code = randomUUID();
    challenges.set(code, query.get('code_challenge')!);
    // A client that never registered is redirected too, but with an error in place of the code.
    const outcome = clients.has(query.get('client_id')!) ? `code=${code}` : 'error=invalid_client';
    return { status: 302, location: `${query.get('redirect_uri')}?${outcome}&state=${query.get('state')}` };
  }

  function exchange(form: URLSearchParams): Answer {
    const proof = createHash('sha256')
      .update(`${form.get('code_verifier')}`)
      .digest('base64url');
    // The hashed verifier must equal the challenge kept at `authorize`. An unknown or used code
    // finds undefined, which equals no hash, so it fails the same way.
    if (challenges.get(form.get('code')!) !== proof) return { status: 400, json: { error: 'invalid_grant' } };
    // A code works once. A wrong verifier returns earlier and leaves it usable.
    challenges.delete(form.get('code')!);
    const access_token = randomUUID();
    tokens.add(access_token);
    return { status: 200, json: { access_token, token_type: 'Bearer', expires_in: 3600 } };
  }

  /** Undefined for an address that is not one of its own. */
  function answer({ origin, pathname, searchParams }: URL, body: string): Answer | undefined {
    if (pathname === '/register') return register(JSON.parse(body));
    if (pathname === '/authorize') return authorize(searchParams);
    if (pathname === '/token') return exchange(new URLSearchParams(body));
    if (pathname !== '/.well-known/oauth-authorization-server') {
      // Other discovery addresses get a plain 404, while undefined leaves the request to the
      // caller.
      return pathname.startsWith('/.well-known/') ? { status: 404 } : undefined;
    }
    const json = {
      issuer: origin,
      authorization_endpoint: `${origin}/authorize`,
      token_endpoint: `${origin}/token`,
      registration_endpoint: `${origin}/register`,
      response_types_supported: ['code'],
      code_challenge_methods_supported: ['S256'],
    };
    return { status: 200, json };
  }

  return { clients, tokens, answer };
}
