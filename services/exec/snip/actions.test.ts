/*
 * Checks runPipeline with strings alone: single steps on small texts, counters passed between
 * steps, and steps that fail.
 */
import { expect, test, vi } from 'vitest';
import { runPipeline } from './actions';
import type { SnipAction } from './format';

// Each row is a step, its input and the expected text. A step that splits and rejoins lines turns
// a carriage return plus line feed into a plain line feed. A fraction is rounded down by head and
// up by tail: 2.5 keeps two lines at the start but three at the end, where the empty piece after
// the last line feed counts as a line.
test.each<[SnipAction, string, string]>([
  [{ action: 'strip_ansi' }, '\u001b[1;31mred\u001b[?25l\r\n\u001b]0;title', 'red\r\n\u001b]0;title'],
  [{ action: 'keep_lines', pattern: 'a', flags: 'g' }, 'a\na\r\nb\na', 'a\na\na'],
  [{ action: 'keep_lines', pattern: 'a', flags: 'y' }, 'a\nba\nab', 'a\nab'],
  [{ action: 'remove_lines', pattern: 'A', flags: 'i' }, 'a\nb\n', 'b\n'],
  [{ action: 'remove_lines', pattern: '(' }, 'a\r\nb', 'a\nb'],
  [{ action: 'truncate_lines', max: 2.5 }, 'abc\nab\na😀', 'ab…\nab\na…'],
  [{ action: 'truncate_lines', max: 0 }, 'abc\r\n', 'abc\r\n'],
  [{ action: 'head', n: 2.5 }, '1\n2\n3\n4', '1\n2'],
  [{ action: 'head', n: -1 }, '1\n2', ''],
  [{ action: 'tail', n: 2.5 }, '1\n2\n3\n', '2\n3\n'],
  [{ action: 'tail', n: 0 }, '1\n2', ''],
  [{ action: 'dedup' }, 'a\r\nb\r\na', 'a\nb'],
  [{ action: 'replace', pattern: '(a)\n', replacement: '$1$$' }, 'a\na\n', 'a$a$'],
  [{ action: 'replace', pattern: 'a', replacement: 'b', flags: '' }, 'aa', 'ba'],
  [{ action: 'replace', pattern: '^(..).*', replacement: '$1' }, 'a😀', 'a\ufffd'],
  [{ action: 'format_template', template: '{{.lines}}' }, '$& {{.count}}', '$& {{.count}}'],
  [{ action: 'format_template', template: '{{.count}} {{.bytes}} {{.other}}' }, 'a\r\nb\n', '3 4 {{.other}}'],
  [{ action: 'format_template', template: '{{.count}} {{counter:constructor}}' }, '', '0 0'],
  [{ action: 'match_output', pattern: 'a\nb', message: 'found' }, 'a\nb', 'found'],
  [{ action: 'match_output', pattern: 'c', message: 'found' }, 'a\nb', 'a\nb'],
  [{ action: 'on_empty', message: 'none' }, ' \n\u00a0', 'none'],
  [{ action: 'on_empty', message: 'none' }, 'a', 'a'],
])('%j turns %j into %j', (step, input, output) => {
  expect(runPipeline(input, [step])).toBe(output);
});

test('counters reach the template of their own run only', () => {
  const counters = [
    { name: 'bad', pattern: '(' },
    { name: 'with-a', pattern: 'a', flags: 'g' },
  ];
  const show: SnipAction = { action: 'format_template', template: '{{counter:bad}} {{counter:with-a}}/{{counter:n}}' };
  // The bad pattern counts 0, two of the three lines contain an a, and totalAs stores 3 under n.
  expect(runPipeline('a\na\nb', [{ action: 'aggregate', counters, totalAs: 'n' }, show])).toBe('0 2/3');
  expect(runPipeline('a', [show])).toBe('0 0/0');
});

test.each([
  ['does not compile', '('],
  ['would never end', '^(a+)+$'],
])('a step whose pattern %s is logged and passes its input on', (_, pattern) => {
  const logged = vi.spyOn(console, 'error');
  // The exclamation mark after the hundred letters makes the nested repetition try a vast number
  // of splits before it can fail.
  const line = `${'a'.repeat(100)}!`;
  const pipeline: SnipAction[] = [
    { action: 'keep_lines', pattern },
    { action: 'head', n: 1 },
  ];
  // The failed keep_lines hands on both lines, and head still cuts them to the first.
  expect(runPipeline(`${line}\nsecond`, pipeline)).toBe(line);
  expect(logged).toHaveBeenCalledWith('[snip] pipeline action threw, passing through:', expect.any(Error));
});
