// Small helpers for texts and untrusted values, which the back end and the interface both need.

import type { Fields } from './records/common';

/** The first `maxUnits` UTF-16 code units, or one fewer where the cut would leave half a surrogate pair. */
export function cutText(text: string, maxUnits: number): string {
  if (text.length <= maxUnits) return text;
  return text.slice(0, splitsSurrogatePair(text, maxUnits) ? maxUnits - 1 : maxUnits);
}

/** The text, or its first `maxUnits` and an ellipsis. */
export function capText(text: string, maxUnits: number): string {
  return text.length > maxUnits ? `${cutText(text, maxUnits)}…` : text;
}

/** The text, or as much of its beginning as leaves room for an ellipsis within `maxUnits`. */
export function fitText(text: string, maxUnits: number): string {
  return text.length > maxUnits ? `${cutText(text, maxUnits - 1)}…` : text;
}

/** Whether the offset lies between the two code units of one character, such as an emoji. */
export function splitsSurrogatePair(text: string, offset: number): boolean {
  return (text.codePointAt(offset - 1) ?? 0) > 0xffff;
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Empty for anything but an object. */
export function fieldsOf(value: unknown): Fields {
  return isRecord(value) ? value : {};
}

/** Empty for anything but a list. */
export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The value when it is a text that is not empty. */
export function asString(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** The parsed value, or undefined when there is no text or it is not JSON. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}
