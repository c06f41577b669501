// Lenient readers for values that come from a file, the interface or a provider.

import { asString, isRecord, listOf } from '#bridge';

export { asString, capText, cutText, errorMessage, fieldsOf, fitText, isRecord, listOf, parseJson } from '#bridge';

/** The `code` of a system or SQLite error, such as "ENOENT" or "SQLITE_BUSY". */
export function errorCode(error: unknown): string | undefined {
  return isRecord(error) ? asString(error.code) : undefined;
}

/** The value rounded down when it is a finite number above 0. */
export function asPositiveInt(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.floor(value) : undefined;
}

/** A whole number within the bounds, rounded down; `fallback` for anything that is not a finite number. */
export function clampInteger(value: unknown, fallback: number, min: number, max: number): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return fallback;
  return Math.min(Math.max(Math.floor(value), min), max);
}

/** Empty for anything that is not a text. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** The text trimmed. Throws "<name> is required" for a blank one, and for anything that is not a text. */
export function requiredText(value: unknown, name: string): string {
  const text = trimmedText(value);
  if (!text) throw new Error(`${name} is required`);
  return text;
}

/** The value when it is one of the choices. Otherwise throws "Invalid <name>: <value>". */
export function oneOf<Choice extends string>(choices: readonly Choice[], value: string, name: string): Choice {
  const choice = choices.find((one) => one === value);
  if (!choice) throw new Error(`Invalid ${name}: ${value}`);
  return choice;
}

/** The texts of a list, trimmed, without blanks and repeats, in the order first seen. */
export function idList(value: unknown): string[] {
  return [...new Set(listOf(value).map(trimmedText))].filter((id) => id !== '');
}
