// A stand-in for GitHub, written from its documentation: the web host with sign-in and git, and the interface below
// /api. It has one user. Tests take `useGitHub` of `#tests/github`, which cleans up.

import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { serveGit } from './git-http';
import { answerGraphql } from './graphql';
import { createFakeRepository, type FakeRepository, type Json, LOGIN, userAt } from './repository';
import { answerRepository, notFound, pageOf, Refusal, type RestRequest } from './rest';

/** The only token and the only OAuth App that it accepts. */
export const TOKEN = `gho_${'t0Ken'.repeat(7)}`;
export const CLIENT = { clientId: 'the-client', clientSecret: 'the-client-secret' };

const CODE = 'the-code';
const SCOPES = 'read:user,repo';
/**
 * Git sends the token as the password of the user `x-access-token`, and the whole header must
 * equal this.
 */
const GIT_AUTHORIZATION = `Basic ${btoa(`x-access-token:${TOKEN}`)}`;
const AVATAR = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/**
 * What a handler leaves out is filled in when it is sent: the status becomes 200. A `Buffer` goes
 * out as it is, and any other body as JSON.
 */
interface Answer {
  status?: number;
  headers?: Record<string, string>;
  body?: unknown;
}

interface ReceivedRequest {
  /** Such as "GET /api/user/repos?page=1". */
  line: string;
  authorization?: string;
  body?: Json;
}

/**
 * Starts one server on a free port of this machine. Repositories, received requests and faults
 * live in this closure, so two servers share none of them.
 */
export async function startFakeGitHub() {
  const repositories: FakeRepository[] = [];
  const requests: ReceivedRequest[] = [];
  // The key is the `RegExp` object itself, so two patterns that look alike are separate entries.
  // If several match, the one added first decides.
  const faults = new Map<RegExp, number | 'hang up'>();

  const server = createServer(async (request, response) => {
    // If the client breaks off while sending, the request counts as one with an empty body.
    const input = await buffer(request).catch(() => Buffer.alloc(0));
    const json = request.headers['content-type'] === 'application/json' ? JSON.parse(`${input}`) : undefined;
    const line = `${request.method} ${request.url}`;
    // Noted before faults are looked up, so a test also sees the requests that were refused.
    requests.push({ line, authorization: request.headers.authorization, body: json });
    const fault = [...faults].find(([pattern]) => pattern.test(line))?.[1];
    // An error that is not a `Refusal` has no `status` and becomes a 500 with its message, so a
    // failing git command still gets an answer.
    const refused = ({ status = 500, message }: Refusal): Answer => ({ status, body: { message } });
    // A numeric fault skips `answer`, so the request changes nothing. With "hang up" `answer` runs
    // first and only its result is lost, as when a connection breaks after the work was done.
    const {
      status = 200,
      headers,
      body,
    } = typeof fault === 'number'
      ? refused(new Refusal(fault, 'Refused'))
      : await answer(request, input, json).catch(refused);
    if (fault === 'hang up') response.destroy();
    else response.writeHead(status, headers).end(Buffer.isBuffer(body) ? body : JSON.stringify(body));
  });
  // A connection that the server ends just as it is used again would fail a request.
  server.keepAliveTimeout = 0;
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  function named(fullName: string): FakeRepository {
    return repositories.find(({ record }) => record.full_name.toLowerCase() === fullName.toLowerCase()) ?? notFound();
  }

  // It must stay `async`: `notFound` and the routes throw synchronously, and only as a rejection
  // does that reach the caller's `catch(refused)`.
  async function answer(request: IncomingMessage, input: Buffer, body: Json = {}): Promise<Answer> {
    const { method = '', headers } = request;
    const { pathname, searchParams: query } = new URL(request.url!, origin);
    if (pathname === '/avatar.png') return { headers: { 'Content-Type': 'image/png' }, body: AVATAR };
    if (pathname === '/login/oauth/authorize') {
      // There is no page to agree on. The browser is sent straight back with the code, and with
      // `state` as it came so that the program can compare it.
      return {
        status: 302,
        headers: { Location: `${query.get('redirect_uri')}?code=${CODE}&state=${query.get('state')}` },
      };
    }
    if (pathname === '/login/oauth/access_token') return { body: exchange(body) };
    if (pathname.startsWith('/api/')) {
      if (headers.authorization !== `Bearer ${TOKEN}`) throw new Refusal(401, 'Bad credentials');
      // "/api/user/repos" is passed on as "/user/repos". The scopes go with each successful
      // answer.
      return { headers: { 'X-OAuth-Scopes': SCOPES }, body: answerApi(pathname.slice(4), { method, query, body }) };
    }
    // "/octo/app.git/info/refs" splits into "octo/app" and "/info/refs", the part that `serveGit`
    // takes.
    const [, fullName = '', below = ''] = /^\/(.+)\.git(\/.*)/.exec(pathname) ?? notFound();
    // Git usually asks without credentials first. The `WWW-Authenticate` header makes it repeat
    // the request with them, so a plain 401 would not do.
    if (headers.authorization !== GIT_AUTHORIZATION)
      return { status: 401, headers: { 'WWW-Authenticate': 'Basic realm="GitHub"' } };
    return serveGit(named(fullName).folder(), below, request, input);
  }

  function answerApi(path: string, request: RestRequest): unknown {
    const line = `${request.method} ${path}`;
    if (line === 'POST /graphql') return answerGraphql(repositories, request.body);
    if (line === 'GET /user') return { ...userAt(origin), name: 'Octo', html_url: `${origin}/${LOGIN}` };
    if (line === 'GET /user/repos') return pageOf(repositories, request.query).map(({ record }) => record);
    // "/repos/octo/app/pulls/3" gives "octo/app" and "/pulls/3".
    const [, fullName = '', below = ''] = /^\/repos\/([^/]+\/[^/]+)(.*)/.exec(path) ?? notFound();
    return answerRepository(named(fullName), below, request);
  }

  return {
    origin,
    /** Points the program here, and lets its sign-in take any free port. */
    env: { OSKAVEL_GITHUB_WEB: origin, OSKAVEL_GITHUB_API: `${origin}/api`, OSKAVEL_GITHUB_CALLBACK_PORTS: '0' },
    requests,
    addRepository(fullName: string): FakeRepository {
      const repository = createFakeRepository(origin, fullName);
      repositories.push(repository);
      return repository;
    },
    /**
     * Answers the requests whose `line` matches with this status, or carries them out and then hangs up,
     * until the returned function is called.
     */
    fail(pattern: RegExp, how: number | 'hang up'): () => void {
      faults.set(pattern, how);
      return () => faults.delete(pattern);
    },
    reset(): void {
      // Emptied in place, because the test and the handler hold these same arrays. The server
      // keeps its port and goes on listening.
      repositories.length = 0;
      requests.length = 0;
      faults.clear();
    },
    // `close` alone only stops new connections. Ending the open ones keeps them from holding up
    // the process.
    close: () => server.close().closeAllConnections(),
  };
}

function exchange({ client_id, client_secret, code }: Json): Json {
  if (client_id === CLIENT.clientId && client_secret === CLIENT.clientSecret && code === CODE)
    return { access_token: TOKEN, scope: SCOPES };
  // Returned, not thrown: a failed exchange has status 200, and the client must look for `error`
  // in the body.
  return { error: 'incorrect_client_credentials', error_description: 'The client_id or client_secret is incorrect.' };
}
