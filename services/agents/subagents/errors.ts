/*
 * Defines the failures that a sub-agent run can report as distinct classes, so that callers can
 * branch on the kind of error instead of its text.
 */
import type { Fields } from '#bridge';

/**
 * Counted in UTF-8 bytes, not characters; a context of exactly this size is still accepted.
 */
export const SUBAGENT_MAX_CONTEXT_BYTES = 32_768;

export class SubagentSchemaError extends Error {
  override name = 'SubagentSchemaError';
  constructor(
    message: string,
    /** What the model answered. */
    readonly raw: string,
    readonly schema: Fields,
  ) {
    super(message);
  }
}

/**
 * `runToEnd` records a run as aborted only for this class; other errors make it a failed run.
 */
export class SubagentAbortError extends Error {
  override name = 'SubagentAbortError';
  /** `timedOutAfterMs` is given when it was the run's own time-out that ended it. */
  constructor(readonly timedOutAfterMs?: number) {
    super(timedOutAfterMs === undefined ? 'subagent aborted' : `timed out after ${timedOutAfterMs} ms`);
  }
}

export class SubagentTypeNotFoundError extends Error {
  override name = 'SubagentTypeNotFoundError';
  constructor(agentType: string) {
    super(`subagent type "${agentType}" not found (no built-in and no user type)`);
  }
}

export class SubagentContextTooLargeError extends Error {
  override name = 'SubagentContextTooLargeError';
  constructor(bytes: number) {
    super(`subagent context exceeds the ${SUBAGENT_MAX_CONTEXT_BYTES}-byte cap (got ${bytes} bytes)`);
  }
}
