import { cutText, errorMessage, isRecord } from '#services/base';

const TRACED_MESSAGE_CHARS = 200;

export const NO_COMPLETION = 'The provider did not answer with a completion.';
export const BROKE_OFF = 'The connection ended before the reply was complete.';

export class StreamInactivityError extends Error {
  override readonly name = 'StreamInactivityError';

  constructor(readonly inactivityMs: number) {
    super(`Stream stalled — provider sent no chunks for ${Math.round(inactivityMs / 1000)}s.`);
  }
}

/** Absent when no server answered, or when its answer broke off. */
export function httpStatusOf(error: unknown): number | undefined {
  return isRecord(error) && typeof error.status === 'number' ? error.status : undefined;
}

/** The client's errors are all named "Error"; their classes tell them apart. */
export function errorClassOf(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined;
  return error.name === 'Error' ? error.constructor.name : error.name;
}

export function tracedError(error: unknown) {
  return {
    errorName: errorClassOf(error),
    errorStatus: httpStatusOf(error),
    errorMessage: cutText(errorMessage(error), TRACED_MESSAGE_CHARS),
  };
}
