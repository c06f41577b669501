/*
 * Reads named fields out of loosely typed arguments: the required readers throw an error that
 * names the field, while the optional ones yield undefined for a missing value.
 */
import type { Fields } from '#bridge';

/** A text with more than blanks, as it was given. */
export function requiredString(args: Fields, name: string): string {
  const value = args[name];
  if (typeof value !== 'string' || !value.trim()) throw new Error(`${name} is required`);
  return value;
}

/**
 * A value of the wrong type counts as missing here, whereas optionalInteger throws on one.
 */
export function optionalString(args: Fields, name: string): string | undefined {
  const value = args[name];
  return typeof value === 'string' ? value : undefined;
}

export function requiredInteger(args: Fields, name: string): number {
  const value = args[name];
  if (typeof value !== 'number' || !Number.isInteger(value)) throw new Error(`${name} must be an integer`);
  return value;
}

export function optionalInteger(args: Fields, name: string): number | undefined {
  return args[name] == null ? undefined : requiredInteger(args, name);
}
