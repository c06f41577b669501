import { asString, cutText } from '#services/base';
import { fetchWithTimeout, type GuardedRequest, readCappedBody } from '../net/guard';
import { firstText, hidingKey, redactKey } from '../net/hosted';

/** Far more than any list of hits. */
const MAX_REPLY_BYTES = 5_000_000;
const EXCERPT_CHARS = 200;

export const FRESHNESS = ['day', 'week', 'month', 'year'] as const;
export type Freshness = (typeof FRESHNESS)[number];

/** A text that the service did not give is empty. */
export interface WebSearchResult {
  title: string;
  url: string;
  snippet: string;
  /** A date or an age, in the service's own words. */
  date?: string;
}

interface ImageSearchResult {
  title: string;
  thumbnail_url: string;
  source_url: string;
}

export interface WebSearchOptions {
  count?: number;
  freshness?: Freshness;
  signal?: AbortSignal;
}

export interface WebSearchAdapter {
  id: string;
  /** The name in messages. */
  label: string;
  search(query: string, options?: WebSearchOptions): Promise<WebSearchResult[]>;
  imageSearch?(query: string, options?: Omit<WebSearchOptions, 'freshness'>): Promise<ImageSearchResult[]>;
}

export function boundedCount(count = 5, most = 10): number {
  return Math.max(1, Math.min(most, Math.floor(count)));
}

export function webHit(title: unknown, url: unknown, snippet: unknown, date?: unknown): WebSearchResult {
  return { title: firstText(title), url: firstText(url), snippet: firstText(snippet), date: asString(date) };
}

/** Research tells a passing failure by the status after the word "HTTP", so the form is fixed. */
export function httpFailure(service: string, status: number, detail: string): Error {
  return new Error(`${service} HTTP ${status}: ${detail}`);
}

interface ServiceRequest extends GuardedRequest {
  headers?: Record<string, string>;
  /** The key that the request carries somewhere, and that no failure may quote. */
  key?: string;
}

/** A successful answer. `service` names the service in the failure for any other. */
export function askService(service: string, url: string, { key, ...request }: ServiceRequest) {
  return fetchWithTimeout(url, request, async (response) => {
    const body = readCappedBody(response, MAX_REPLY_BYTES);
    if (response.ok) return { status: response.status, text: await body };
    // The key goes before the cut, which could leave a part of it.
    const detail = redactKey(await body.catch(() => '<no body>'), key);
    throw httpFailure(service, response.status, cutText(detail, EXCERPT_CHARS));
  });
}

export function askForJson(service: string, url: string, request: ServiceRequest): Promise<unknown> {
  const headers = { Accept: 'application/json', ...request.headers };
  const reply = askService(service, url, { ...request, headers }).then(({ text }) => JSON.parse(text));
  return hidingKey(request.key, reply);
}
