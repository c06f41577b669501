/*
 * Pins down what validateFilter accepts, what it drops, and the wording of its faults. The texts
 * are compared in full, so rewording one in the validator means changing it here.
 */
import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { validateFilter } from './format';

/**
 * The blanks around the name show that it is kept untrimmed.
 */
const VALID = { name: ' a ', description: '', match: { command: 'git' }, pipeline: [] };

test('keeps the known keys as they are written and drops the others', () => {
  const match = { command: 'git', subcommand: 'log', viaNpx: true, excludeFlags: ['-p'], exitCodes: [] };
  // A negative fraction is accepted, for validation checks no range.
  const head = { action: 'head', n: -1.5 };
  const filter = { ...VALID, match, pipeline: [head], stderrPipeline: [{ action: 'dedup' }], onError: 'error' };
  // Adds a superfluous key at three depths: in the filter, in match and in a step, where pattern
  // belongs to other actions.
  const written = { ...filter, extra: 1, match: { ...match, extra: 1 }, pipeline: [{ ...head, pattern: 'x' }] };
  expect(validateFilter(written)).toEqual({ ok: true, filter });
  expect(validateFilter(null)).toEqual({ ok: false, error: 'filter must be a YAML mapping' });
});

// Some rows hold two faults and so fix the order of the checks: the name goes before the
// description, and counters before totalAs. A key without a value, such as flags or stderrPipeline
// here, is null and refused.
test.each([
  ['{name: " ", description: 1}', 'filter.name must be a non-empty string'],
  ['{description: null, match: 1}', 'filter.description must be a string'],
  ['match: []', 'match must be an object'],
  ['match: {subcommand: 1}', 'match.command must be a non-empty string'],
  ['match: {command: a, viaNpx: "yes"}', 'match.viaNpx must be a boolean'],
  ['match: {command: a, excludeFlags: [-1]}', 'match.excludeFlags must be a string array'],
  ['match: {command: a, exitCodes: 0}', 'match.exitCodes must be a number array'],
  ['stderrPipeline:', 'stderrPipeline must be an array'],
  ['stderrPipeline: [{action: dedup}, {action: tail}]', 'stderrPipeline: pipeline[1].n must be a number'],
  ['pipeline: [dedup]', 'pipeline: pipeline[0] must be an object'],
  [
    'pipeline: [{action: sort}]',
    'pipeline: pipeline[0].action must be one of: strip_ansi, keep_lines, remove_lines, truncate_lines, head, tail, dedup, replace, aggregate, format_template, match_output, on_empty',
  ],
  ['pipeline: [{action: truncate_lines, max: .inf}]', 'pipeline: pipeline[0].max must be a number'],
  ['pipeline: [{action: match_output, pattern: a, flags: }]', 'pipeline: pipeline[0].flags must be a string'],
  ['pipeline: [{action: replace, pattern: a, flags: 1}]', 'pipeline: pipeline[0].replacement must be a string'],
  ['pipeline: [{action: aggregate, counters: [1]}]', 'pipeline: pipeline[0].counters[0] must be an object'],
  [
    'pipeline: [{action: aggregate, counters: [{name: a}], totalAs: 1}]',
    'pipeline: pipeline[0].counters[0] needs string name + pattern',
  ],
  ['onError: ignore', 'filter.onError must be "passthrough" or "error"'],
])('names the first fault of %s', (yaml, error) => {
  // The spread replaces whole top-level keys, so a row with match: {subcommand: 1} also loses the
  // valid command, and that is the fault named.
  expect(validateFilter({ ...VALID, ...parse(yaml) })).toEqual({ ok: false, error });
});
