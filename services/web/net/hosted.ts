// What the clients of all hosted services share: building a query, reading a reply leniently, hiding the key.

import type { Fields } from '#bridge';
import { asString, errorMessage, isRecord, listOf } from '#services/base';

/** Members without a value are left out. */
export type Query = Record<string, string | number | undefined>;

export function encodeQuery(query: Query): string {
  const given = Object.entries(query).filter(([, value]) => value !== undefined);
  return given.map(([name, value]) => `${name}=${percentEncode(String(value))}`).join('&');
}

function percentEncode(text: string): string {
  // Unlike `encodeURIComponent`, this takes half a surrogate pair, and the URL parser leaves its output alone.
  return new URLSearchParams({ '': text }).toString().slice(1).replaceAll('+', '%20');
}

export function recordsOf(list: unknown): Fields[] {
  return listOf(list).filter(isRecord);
}

/** The first of the values that is a text and not empty, else the empty text. */
export function firstText(...values: unknown[]): string {
  return values.map(asString).find(Boolean) ?? '';
}

/** Services quote the key that they refuse, and the guard quotes addresses that hold it. */
export function redactKey(text: string, key: string | undefined): string {
  if (!key) return text;
  return text
    .split(key)
    .map((piece) => piece.replaceAll(percentEncode(key), '[redacted]'))
    .join('[redacted]');
}

/** The outcome of `work`. When it fails, the key is taken out of the message. */
export function hidingKey<Result>(key: string | undefined, work: Promise<Result>): Promise<Result> {
  return work.catch((error) => {
    const message = errorMessage(error);
    const redacted = redactKey(message, key);
    throw redacted === message ? error : new Error(redacted);
  });
}
