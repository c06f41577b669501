// What a filter file may hold. Validation stops at the first fault, and keeps only the keys it knows.

import type { Fields } from '#bridge';
import { errorMessage, isRecord } from '#services/base';

/**
 * In use, pipeline works on stdout and stderrPipeline on stderr, which stays as it is when that
 * key is absent.
 */
export interface SnipFilter {
  name: string;
  description: string;
  match: SnipMatch;
  pipeline: SnipAction[];
  stderrPipeline?: SnipAction[];
  /** Both values behave alike: a failing action leaves its input in place. */
  onError?: 'passthrough' | 'error';
}

export interface SnipMatch {
  command: string;
  subcommand?: string;
  /** Also fits the command behind `npx`, `pnpm dlx` and `yarn dlx`. */
  viaNpx?: boolean;
  excludeFlags?: string[];
  /** The filter runs only for these; for 0 alone when absent. */
  exitCodes?: number[];
}

/**
 * Validation only makes sure that both are strings. The pattern is compiled when its step runs, so
 * one that does not compile shows up there: keep_lines fails and hands on its input, while
 * remove_lines removes nothing.
 */
export interface SnipPattern {
  pattern: string;
  flags?: string;
}

/**
 * The count is stored under name, where a template finds it as {{counter:name}} if the name holds
 * nothing but word characters and hyphens.
 */
interface SnipCounter extends SnipPattern {
  name: string;
}

/**
 * A new action needs a member here, a tag in ACTION_TAGS, and a case in both validateAction and
 * applyAction.
 */
export type SnipAction =
  | { action: 'strip_ansi' | 'dedup' }
  | ({ action: 'keep_lines' | 'remove_lines' } & SnipPattern)
  | { action: 'truncate_lines'; max: number }
  | { action: 'head' | 'tail'; n: number }
  | ({ action: 'replace'; replacement: string } & SnipPattern)
  | { action: 'aggregate'; counters: SnipCounter[]; totalAs?: string }
  | { action: 'format_template'; template: string }
  | ({ action: 'match_output'; message: string } & SnipPattern)
  | { action: 'on_empty'; message: string };

/**
 * A tag missing here would be refused although the type allows it. The order is that of the fault
 * text.
 */
const ACTION_TAGS = [
  'strip_ansi',
  'keep_lines',
  'remove_lines',
  'truncate_lines',
  'head',
  'tail',
  'dedup',
  'replace',
  'aggregate',
  'format_template',
  'match_output',
  'on_empty',
] as const;

/** A test of a value, and what the fault says that the value must be. */
type Kind<T> = [fits: (value: unknown) => value is T, expected: string];

/**
 * The narrowing to string in validateCounter rests on the type predicate inferred for this test.
 */
const isText = (value: unknown) => typeof value === 'string';
/**
 * Refuses NaN and the infinities, which YAML can write as .nan and .inf, and also digits in
 * quotes.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);

const TEXT: Kind<string> = [isText, 'a string'];
/**
 * Trimming serves the test alone; the value keeps its blanks.
 */
const NAME: Kind<string> = [(value): value is string => isText(value) && value.trim() !== '', 'a non-empty string'];
const NUMBER: Kind<number> = [isNumber, 'a number'];
const BOOLEAN: Kind<boolean> = [(value) => typeof value === 'boolean', 'a boolean'];
const MAPPING: Kind<Fields> = [isRecord, 'an object'];
const LIST: Kind<unknown[]> = [Array.isArray, 'an array'];
/**
 * An empty list fits, because "every" holds when there are no items.
 */
const TEXTS: Kind<string[]> = [(value) => Array.isArray(value) && value.every(isText), 'a string array'];
const NUMBERS: Kind<number[]> = [(value) => Array.isArray(value) && value.every(isNumber), 'a number array'];
const ON_ERROR: Kind<'passthrough' | 'error'> = [
  (value) => value === 'passthrough' || value === 'error',
  '"passthrough" or "error"',
];
const TAG: Kind<SnipAction['action']> = [
  (value): value is SnipAction['action'] => ACTION_TAGS.some((tag) => tag === value),
  `one of: ${ACTION_TAGS.join(', ')}`,
];

/**
 * The helpers below throw at a fault, and the catch here turns the message into a result, so a
 * caller has to look at ok before using the filter.
 */
export function validateFilter(document: unknown): { ok: true; filter: SnipFilter } | { ok: false; error: string } {
  if (!isRecord(document)) return { ok: false, error: 'filter must be a YAML mapping' };
  const { required, optional } = fieldsOf(document, 'filter');
  try {
    // The properties are evaluated in this order, which decides the fault that is named when there
    // are several.
    const filter: SnipFilter = {
      name: required('name', NAME),
      description: required('description', TEXT),
      match: validateMatch(document.match),
      pipeline: validatePipeline(document.pipeline, 'pipeline'),
      stderrPipeline:
        document.stderrPipeline === undefined ? undefined : validatePipeline(document.stderrPipeline, 'stderrPipeline'),
      onError: optional('onError', ON_ERROR),
    };
    return { ok: true, filter };
  } catch (fault) {
    return { ok: false, error: errorMessage(fault) };
  }
}

function validateMatch(match: unknown): SnipMatch {
  const { required, optional } = fieldsOf(match, 'match');
  return {
    command: required('command', NAME),
    subcommand: optional('subcommand', TEXT),
    viaNpx: optional('viaNpx', BOOLEAN),
    excludeFlags: optional('excludeFlags', TEXTS),
    exitCodes: optional('exitCodes', NUMBERS),
  };
}

/**
 * The key tells the two pipelines apart in a fault, and positions count from 0: a second step
 * without n gives "stderrPipeline: pipeline[1].n must be a number".
 */
function validatePipeline(pipeline: unknown, key: string): SnipAction[] {
  return check(pipeline, LIST, key).map((step, index) => validateAction(step, `${key}: pipeline[${index}]`));
}

function validateAction(step: unknown, place: string): SnipAction {
  const { required, optional } = fieldsOf(step, place);
  const text = (key: string) => required(key, TEXT);
  const action = required('action', TAG);
  // Each case builds a new object, so that a head step with n: 1 and a stray pattern comes out
  // with action and n alone.
  switch (action) {
    case 'strip_ansi':
    case 'dedup':
      return { action };
    case 'keep_lines':
    case 'remove_lines':
      return { action, pattern: text('pattern'), flags: optional('flags', TEXT) };
    case 'truncate_lines':
      return { action, max: required('max', NUMBER) };
    case 'head':
    case 'tail':
      return { action, n: required('n', NUMBER) };
    case 'replace':
      return { action, pattern: text('pattern'), replacement: text('replacement'), flags: optional('flags', TEXT) };
    case 'aggregate': {
      // The place grows with the depth, as in "pipeline: pipeline[0].counters[0]".
      const counters = required('counters', LIST).map((each, at) => validateCounter(each, `${place}.counters[${at}]`));
      return { action, counters, totalAs: optional('totalAs', TEXT) };
    }
    case 'format_template':
      return { action, template: text('template') };
    case 'match_output':
      return { action, pattern: text('pattern'), flags: optional('flags', TEXT), message: text('message') };
    case 'on_empty':
      return { action, message: text('message') };
  }
}

function validateCounter(counter: unknown, place: string): SnipCounter {
  // One text covers both keys, whichever of them is wrong or missing.
  const { name, pattern } = check(counter, MAPPING, place);
  if (!isText(name) || !isText(pattern)) throw new Error(`${place} needs string name + pattern`);
  return { name, pattern, flags: fieldsOf(counter, place).optional('flags', TEXT) };
}

/** Reads the keys of the mapping at `place`. A key written without a value is null, and so counts as present. */
function fieldsOf(mapping: unknown, place: string) {
  const fields = check(mapping, MAPPING, place);
  // For the place "filter" and the key "name", a fault reads "filter.name must be a non-empty
  // string".
  const required = <T>(key: string, kind: Kind<T>) => check(fields[key], kind, `${place}.${key}`);
  const optional = <T>(key: string, kind: Kind<T>) => (fields[key] === undefined ? undefined : required(key, kind));
  return { required, optional };
}

/**
 * Returns the value itself, narrowed but not converted, so the text "1" is not taken for a number.
 */
function check<T>(value: unknown, [fits, expected]: Kind<T>, place: string): T {
  if (!fits(value)) throw new Error(`${place} must be ${expected}`);
  return value;
}
