// The two frames of every request to GitHub's interface: REST and GraphQL.

import type { Fields } from '#bridge';
import { cutText, errorCode, errorMessage, isRecord } from '#services/base';
import { githubApi } from '../addresses';
import { emitTokenRejected, getAccessToken } from './token';

export const USER_AGENT = 'Oskavel-Harness';
/**
 * Limits what a message quotes. The whole text stays in `responseBody`.
 */
const QUOTED_CHARS = 400;
const TOKEN_REJECTED =
  'GitHub rejected the token (401). It may have been revoked or expired — reconnect from Settings.';

/** GitHub's refusal. */
export class GitHubApiError extends Error {
  override name = 'GitHubApiError';
  constructor(
    readonly status: number,
    message: string,
    readonly responseBody = '',
  ) {
    super(message);
  }
}

/** No whole answer came. */
class GitHubConnectionError extends Error {
  override name = 'GitHubConnectionError';
}

/** Whether the failure leaves it open if GitHub carried the request out. */
export function isOutcomeUnknown(error: unknown): boolean {
  // A lost connection or a 5xx may come after the work was done, so repeating the request could do
  // it twice. A 4xx is a plain refusal, and so is the 401 thrown for a missing token.
  return error instanceof GitHubConnectionError || (error instanceof GitHubApiError && error.status >= 500);
}

export function buildRequestHeaders(token: string): Record<string, string> {
  return {
    Accept: 'application/vnd.github+json',
    Authorization: `Bearer ${token}`,
    'X-GitHub-Api-Version': '2022-11-28',
    'User-Agent': USER_AGENT,
  };
}

interface GitHubRequestInit {
  /** Members that are undefined are left out, here and in `body`. */
  query?: Record<string, string | number | undefined>;
  /** Makes the request a POST. */
  body?: Fields;
  signal?: AbortSignal;
}

/**
 * `path` is appended to the interface's address as it stands, so it has to begin with a slash and
 * be encoded already.
 */
export function githubRequest<Answer>(path: string, init: GitHubRequestInit = {}): Promise<Answer> {
  return send(path, init, (status, text) => (status === 401 ? TOKEN_REJECTED : `GitHub API ${status}: ${text}`));
}

export async function graphqlRequest<Data>(query: string, variables: Fields, signal?: AbortSignal): Promise<Data> {
  const { data, errors } = await send<{ data: Data; errors?: { message: string }[] }>(
    '/graphql',
    { body: { query, variables }, signal },
    (status, text) => `GitHub GraphQL ${status}: ${text}`,
  );
  // GraphQL reports its refusals with status 200 and a list of errors. The 403 is set here, so
  // that `isOutcomeUnknown` counts them as refusals. Only the first message is quoted, but the
  // whole list is kept as the body.
  if (errors?.[0]) throw new GitHubApiError(403, `GraphQL error: ${errors[0].message}`, JSON.stringify(errors));
  return data;
}

async function send<Answer>(
  path: string,
  { query = {}, body, signal }: GitHubRequestInit,
  describeRefusal: (status: number, text: string) => string,
): Promise<Answer> {
  const token = await getAccessToken();
  // Thrown before anything is sent, and without announcing a rejected token, as there was none to
  // reject.
  if (!token) throw new GitHubApiError(401, 'No GitHub token available — connect GitHub first.');
  const url = new URL(githubApi() + path);
  for (const [name, value] of Object.entries(query)) if (value !== undefined) url.searchParams.set(name, `${value}`);

  // `fetch` rejects when no response came or when `signal` aborts, and `noAnswer` makes a
  // connection error of both. An error status does not reject, so it is handled below.
  const response = await fetch(url, {
    method: body ? 'POST' : 'GET',
    headers: { ...buildRequestHeaders(token), ...(body && { 'Content-Type': 'application/json' }) },
    body: body && JSON.stringify(body),
    signal,
  }).catch(noAnswer);
  const { ok, status } = response;
  // A 204 has no body, and parsing it would fail. A body that breaks off or is no JSON counts as
  // no answer, since GitHub may have done the work by then.
  if (ok) return (status === 204 ? undefined : await response.json().catch(noAnswer)) as Answer;

  // An unreadable body must not hide the status, so it counts as empty.
  const text = await response.text().catch(() => '');
  // REST and GraphQL both come through here, so one place announces a rejected token for either.
  // The error is thrown as well.
  if (status === 401) emitTokenRejected();
  throw new GitHubApiError(status, describeRefusal(status, cutText(text, QUOTED_CHARS)), text);
}

/** The message of `fetch` is only ever "fetch failed": the reason stands in its cause. */
export function noAnswer(error: unknown): never {
  // An error without a cause is its own reason. If it has no message, its code is quoted in its
  // place.
  const reason = (isRecord(error) && error.cause) || error;
  throw new GitHubConnectionError(`No answer from GitHub: ${errorMessage(reason) || errorCode(reason)}`, {
    cause: error,
  });
}
