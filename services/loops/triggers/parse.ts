/*
 * Checks untyped input and builds a trigger from it, or throws an error that tells what is wrong.
 * The kind decides which timing fields are read, while the retry fields are read for every kind
 * and have defaults. Stored JSON takes the same path, so a row is checked again each time it is
 * read. Bare cron text is first wrapped as a schedule and then checked likewise.
 */
import type { AutomationRetryPolicy, AutomationTiming, AutomationTrigger, Fields } from '#bridge';
import { isRecord, parseJson, trimmedText } from '#services/base';
import { parseCron } from './cron';

export const DEFAULT_RETRY_POLICY: AutomationRetryPolicy = { maxAttempts: 3, retryDelaySeconds: 60 };
const MIN_INTERVAL_SECONDS = 30;

/** Answers the fields of the trigger's kind alone, always in one order: equal triggers have equal JSON. */
export function parseAutomationTrigger(input: unknown): AutomationTrigger {
  if (!isRecord(input)) throw new Error('automation trigger must be an object.');
  const kind = text(input, 'kind');
  // Read before the timing, so a bad retry field is reported ahead of an unsupported kind.
  const maxAttempts = optionalInteger(input, 'maxAttempts', 1) ?? DEFAULT_RETRY_POLICY.maxAttempts;
  const retryDelaySeconds = optionalInteger(input, 'retryDelaySeconds', 1) ?? DEFAULT_RETRY_POLICY.retryDelaySeconds;
  return { ...parseTiming(kind, input), maxAttempts, retryDelaySeconds };
}

export function legacyCronTrigger(cron: string | undefined): AutomationTrigger {
  return parseAutomationTrigger({ kind: 'schedule', cron });
}

/** Rows from the time before typed triggers have only their cron text. Throws when neither can be read. */
export function parseStoredAutomationTrigger(json: string, cron: string): AutomationTrigger {
  // Any failure leads to the cron text, not just broken JSON: "{}" parses well but has no kind.
  try {
    return parseAutomationTrigger(parseJson(json));
  } catch {
    return legacyCronTrigger(cron);
  }
}

export function serializeAutomationTrigger(trigger: AutomationTrigger): string {
  return JSON.stringify(trigger);
}

/**
 * A schedule that runs by interval has no cron text, so it gets the fallback like the other kinds.
 */
export function cronForTrigger(trigger: AutomationTrigger, fallback = ''): string {
  return (trigger.kind === 'schedule' && trigger.cron) || fallback;
}

function parseTiming(kind: string, input: Fields): AutomationTiming {
  switch (kind) {
    case 'one_shot':
      return { kind, at: integer(input, 'at', 0) };
    case 'schedule': {
      const cron = trimmedText(input.cron);
      const everySeconds = optionalInteger(input, 'everySeconds', MIN_INTERVAL_SECONDS);
      // Equal means both or neither. Blank cron text counts as absent, and an accepted interval is
      // at least 30, so it is never falsy.
      if (Boolean(cron) === Boolean(everySeconds)) {
        throw new Error('automation trigger: schedule requires exactly one of "cron" or "everySeconds".');
      }
      // Called only for its error; the trigger keeps the text, not the parsed sets.
      if (cron) parseCron(cron);
      return { kind, ...(cron ? { cron } : { everySeconds }), ...anchor(input) };
    }
    case 'event':
      return { kind, eventName: text(input, 'eventName') };
    case 'monitor':
      return { kind, everySeconds: integer(input, 'everySeconds', MIN_INTERVAL_SECONDS), ...anchor(input) };
    default:
      throw new Error(`automation trigger: unsupported kind "${kind}".`);
  }
}

function anchor(input: Fields): { startAt?: number } {
  return input.startAt === undefined ? {} : { startAt: integer(input, 'startAt', 0) };
}

function text(input: Fields, field: string): string {
  const value = trimmedText(input[field]);
  if (!value) throw new Error(`automation trigger: "${field}" is required.`);
  return value;
}

function optionalInteger(input: Fields, field: string, min: number): number | undefined {
  // Only undefined counts as left out. A null goes on to the check and is refused.
  return input[field] === undefined ? undefined : integer(input, field, min);
}

function integer(input: Fields, field: string, min: number): number {
  const value = input[field];
  if (typeof value === 'number' && Number.isInteger(value) && value >= min) return value;
  throw new Error(`automation trigger: "${field}" must be an integer >= ${min}.`);
}
