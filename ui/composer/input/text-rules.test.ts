/*
 * Checks the composer's rules for reading text, as plain functions without a page. The tables
 * mostly pair an input that just meets a rule with one that just misses it, so a loosened pattern
 * shows up as a single failing row.
 */
import { expect, test } from 'vitest';
import type { SlashCommand } from '#bridge';
import { parseLoopCommand } from '../commands/loop-command';
import { looksLikeCode } from '../paste/looks-like-code';
import { detectAtMention } from '../pickers/mentions';
import { rankCommands, rankFiles, scoreFile } from '../pickers/ranking';
import { detectMemoryShortcut } from './memory-shortcut';

// "--autopilot" and "5min" only begin like an option and an interval, so they belong to the task.
// An interval is still reported when the task is missing: "10m" gives 600 seconds along with the
// error.
test.each([
  ['  ', { mode: 'self_paced', error: expect.stringContaining('/loop <task>') }],
  ['--auto', { mode: 'autonomous', error: 'Usage: /loop --auto <mission>' }],
  ['--auto keep docs', { mode: 'autonomous', instruction: 'keep docs' }],
  ['--autopilot', { mode: 'self_paced', tasks: ['--autopilot'] }],
  ['10m', { mode: 'interval', intervalSeconds: 600, error: 'Usage: /loop 5m <task>' }],
  ['2 H one\ntwo', { mode: 'interval', intervalSeconds: 7200, tasks: ['one\ntwo'] }],
  ['0s poll', { mode: 'interval', intervalSeconds: 0, tasks: ['poll'] }],
  ['5min sweep', { mode: 'self_paced', tasks: ['5min sweep'] }],
])('/loop %j', (rest, parsed) => expect(parseLoopCommand(rest)).toEqual(parsed));

// Only the first line counts, and "#" needs a blank or the end of the line after it.
test.each([
  ['# buy milk \nand more', { description: 'buy milk', rest: 'and more' }],
  ['#', { description: '', rest: '' }],
  ['#tag', null],
  ['## Heading', null],
  ['text\n# later', null],
])('the memory shortcut in %j', (text, shortcut) => expect(detectMemoryShortcut(text)).toEqual(shortcut));

// The caret is at the end of each text. Code that is still open hides a mention, while a closed
// block before it does not.
test.each([
  ['see @src/ap', 'src/ap'],
  ['@', ''],
  ['(@a', 'a'],
  ['```\n`\n```\n@a', 'a'],
  ['me@host', undefined],
  ['@a b', undefined],
  ['@é', undefined],
  ['```\n@a', undefined],
  ['`x @a', undefined],
  ['', undefined],
])('the mention at the end of %j', (text, token) => expect(detectAtMention(text, text.length)?.token).toBe(token));

test.each([
  ['app', 'src/app.txt', 297.25],
  ['app', 'lib/mapper.txt', 176.5],
  ['app', 'apps\\web\\index.txt', 115.5],
  ['.md', 'README.md', 677.75],
  ['md', 'README.md', 177.75],
  ['a', `${'x'.repeat(300)}/a`, 450],
  ['pa', 'app', Number.NEGATIVE_INFINITY],
])('the query %s scores its file', (query, path, score) => expect(scoreFile(query, path)).toBe(score));

test('without a query the eight shortest paths are listed', () => {
  // "long" is the ninth path and drops out. The others are equally short and keep the order they
  // came in.
  expect(rankFiles('', ['long', ...'hgfedcba'])).toEqual([...'hgfedcba']);
});

test('a command found by its description comes after those found by name', () => {
  const commands = [
    { name: 'audit', description: 'Reviews all' },
    { name: 'other', description: '' },
    { name: 'prereview', description: '' },
    { name: 'review', description: '' },
  ] as SlashCommand[];
  // "review" begins with the query, "prereview" contains it and "audit" has it only in its
  // description; "other" is left out. Upper and lower case make no difference.
  expect(rankCommands(commands, 'REV').map(({ name }) => name)).toEqual(['review', 'prereview', 'audit']);
  expect(rankCommands(commands, '')).toEqual(commands);
});

/**
 * 504 characters and four line breaks, so whatever is appended stands on the fifth line of a text
 * that is long enough.
 */
const PROSE = `${'word '.repeat(25)}\n`.repeat(4);

// The last two rows each miss one limit: 494 + 1 + 4 is 499 characters on five lines, and the
// other is long enough but has only four.
test.each([
  ['a statement', `${PROSE}x; \r\n`, true],
  ['a keyword', `${PROSE}  def f():`, true],
  ['a block', `${PROSE}[\n]`, true],
  ['a tag', `${PROSE}<a\nhref>`, true],
  ['prose', `${PROSE}important > <b`, false],
  ['an open bracket', `${PROSE}[`, false],
  ['499 characters', `${'x'.repeat(494)};\n\n\n\n`, false],
  ['four lines', `${'x'.repeat(600)};\n\n\n`, false],
])('whether %s looks like code', (_, text, isCode) => expect(looksLikeCode(text)).toBe(isCode));
