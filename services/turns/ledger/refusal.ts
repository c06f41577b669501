/*
 * Provides the error with which turn control turns a request down, and the small checks on texts,
 * ids and keys that lead to it. The reason, the message and optional facts form one rejection,
 * which goes to the base class and also stays readable on the error.
 */
import type { RejectionReason, TurnControlRejection } from '#bridge';
import { RequestFailure } from '#services/base';

export const MAX_ID_LENGTH = 256;

/** Thrown for a turn-control request that is not carried out. Its answer tells the interface why. */
export class Refusal extends RequestFailure {
  readonly rejection: TurnControlRejection;

  constructor(reason: RejectionReason, message: string, facts?: Omit<TurnControlRejection, 'reason' | 'message'>) {
    const rejection = { reason, message, ...facts };
    super(message, { rejection });
    this.rejection = rejection;
  }
}

export function invalidInput(message: string, field?: string): Refusal {
  return new Refusal('invalidInput', message, field === undefined ? undefined : { field });
}

/**
 * A text of spaces passes here; isStrictId also refuses spaces at either end.
 */
export function isBoundedText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value !== '' && value.length <= maxLength;
}

export function isStrictId(value: unknown): value is string {
  return isBoundedText(value, MAX_ID_LENGTH) && value === value.trim();
}

export function requireId(value: unknown, field: string, message = `${field} must be a non-empty bounded ID`): string {
  if (!isStrictId(value)) throw invalidInput(message, field);
  return value;
}

/**
 * Answers the first key outside the list, or undefined when all are known.
 */
export function unknownKey(record: object, allowedKeys: readonly string[]): string | undefined {
  return Object.keys(record).find((key) => !allowedKeys.includes(key));
}
