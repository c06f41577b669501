// Takes secrets out of what a page logs, requests and shows. Pages are hostile, so every pattern here takes linear time.

import { type Assignment, closingQuote, cutText, matchEnd, redactValues, SECRET_NAME } from '#services/base';

export const REDACTED = '[REDACTED]';
export const MAX_URL_LENGTH = 8192;
const MAX_HEADERS = 64;
/** Of a name, and of a value. */
const MAX_HEADER_TEXT = 1000;

const SENSITIVE_NAME = new RegExp(`${SECRET_NAME.source}|session`, 'i');
/** Before a bare value the word must end the name, or `"total_tokens":512` would be a secret. */
const SENSITIVE_ENDING = new RegExp(`(${SENSITIVE_NAME.source})$`, 'i');
const SECRET_HEADER = /(authorization|cookie)$/i;

const CREDENTIALS = /\b(bearer|basic)\s+[\w.~+/-]+=*/gi;
/** Matches a first part that stands alone too, so that the search never enters it again. */
const WEB_TOKEN = /\beyJ[\w-]{10}[\w-]*(\.[\w-]{10}[\w-]*\.[\w-]{8}[\w-]*\b)?/g;
const BARE_VALUE = /(?:(?:bearer|basic|digest|token)\s+)?[^\s"',;}&]+/iy;
const REST_OF_LINE = /[^\r\n]*/y;

export function redactSensitiveText(text: string): string {
  const rest = text
    .replace(CREDENTIALS, `$1 ${REDACTED}`)
    .replace(WEB_TOKEN, (whole, laterParts) => (laterParts ? REDACTED : whole));
  return redactValues(rest, REDACTED, (assignment) => secretOf(rest, assignment));
}

function secretOf(text: string, { name, separator, quote, start }: Assignment): [number, number] | undefined {
  const from = start - quote.length;
  if (separator.startsWith(':') && SECRET_HEADER.test(name)) {
    return [from, matchEnd(text, from, REST_OF_LINE)];
  }
  if (quote) return SENSITIVE_NAME.test(name) ? [from, closingQuote(text, start, quote) + quote.length] : undefined;
  return SENSITIVE_ENDING.test(name) ? [from, matchEnd(text, from, BARE_VALUE)] : undefined;
}

/** Redacts first and cuts then: a secret that is cut in two may no longer look like one. */
export function boundedText(text = '', maxLength = 2000): string {
  return keep(redactSensitiveText(text), maxLength);
}

export function redactUrl(address: string): string {
  const url = address.startsWith('data:') ? null : URL.parse(address);
  if (!url) return boundedText(address, MAX_URL_LENGTH);
  if (url.username) url.username = REDACTED;
  if (url.password) url.password = REDACTED;
  url.hash &&= redactSensitiveText(url.hash);
  if (url.search) url.search = redactQuery(url.searchParams) ?? url.search;
  return keep(url.href, MAX_URL_LENGTH);
}

/** Nothing for a query without secrets, which stays as it is written. */
function redactQuery(query: URLSearchParams): string | undefined {
  const redacted = new URLSearchParams();
  const hiddenNames = new Set<string>();
  for (const [name, value] of query) {
    if (hiddenNames.has(name)) continue;
    if (SENSITIVE_NAME.test(name)) hiddenNames.add(name);
    // A harmless name can hold JSON, a web token or another address.
    redacted.append(name, hiddenNames.has(name) ? REDACTED : redactSensitiveText(value));
  }
  return String(redacted) === String(query) ? undefined : String(redacted);
}

export function sanitizeHeaders(headers: Record<string, string> = {}): Record<string, string> {
  const kept = Object.entries(headers).slice(0, MAX_HEADERS);
  return Object.fromEntries(
    kept.map(([name, value]) => [
      keep(name, MAX_HEADER_TEXT),
      SENSITIVE_NAME.test(name) ? REDACTED : boundedText(value, MAX_HEADER_TEXT),
    ]),
  );
}

/** A copy, since the beginning of a text would keep the whole of it in memory. */
function keep(text: string, maxLength: number): string {
  return text.length > maxLength ? structuredClone(cutText(text, maxLength)) : text;
}
