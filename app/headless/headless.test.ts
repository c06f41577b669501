/*
 * Checks the pure parts of a headless run, from the command line to the printed text, without
 * starting a back end.
 */
import { expect, test } from 'vitest';
import { isHeadlessCliArgv, parseHeadlessArgs } from './arguments';
import { formatHeadlessResult } from './result';

/**
 * The script's path has "run" in it as a folder, so a search for a mere part of an argument would
 * call every line headless.
 */
const argv = (line: string) => ['/bin/node', '/run/main.js', ...line.split(' ')];

test('only a whole argument makes a run headless', () => {
  const lines = ['run', '--oskavel-headless', '--run running'];
  expect(lines.map((line) => isHeadlessCliArgv(argv(line)))).toEqual([true, true, false]);
});

// The later conversation replaces the first, and --other is skipped. A --json in front of "run" is
// not read, and "a=b" keeps its second equals sign.
test.each([
  ['run --conversation a --other --conversationId b --json', { json: true, conversationId: 'b' }],
  ['--json run --automation=a=b', { json: false, automationId: 'a=b' }],
  ['--oskavel-headless --json --conv a', { json: true, conversationId: 'a' }],
])('%s', (line, options) => {
  expect(parseHeadlessArgs(argv(line))).toEqual(options);
});

// The id is missing, empty, or in front of "run", where the parser does not look.
test.each(['run --conv', 'run --conv=', '--conv a run'])('%s names no target', (line) => {
  expect(() => parseHeadlessArgs(argv(line))).toThrow('run requires --conv <conversationId> or --automation <id>');
});

test.each([
  ['All green', 'Result:\nAll green'],
  [null, 'Result: (no output recorded)'],
])('the text of an automation whose last result is %j', (lastResult, ending) => {
  const run = { success: true, mode: 'automation', automationId: 'a', label: 'Nightly', durationMs: 7 } as const;
  expect(formatHeadlessResult({ ...run, lastResult }, false)).toBe(
    `Automation: Nightly\nStatus: success\nDuration: 7 ms\n${ending}`,
  );
});
