/*
 * Feeds whole scripts to the parser and checks both what it returns and the message with which it
 * refuses. The refusals follow the parser's own order: finding the declaration, matching its
 * braces, the textual bans, evaluation, and the checks of the fields.
 */
import { expect, test } from 'vitest';
import { useDesktop } from '#tests/desktop';
import { parseWorkflowScript } from './parse';

useDesktop();

test('the declaration may stand anywhere, and braces in its strings and comments do not end it', async () => {
  // The first string holds two closing braces and an escaped quote, and each comment holds one
  // more brace. Only the brace before "; f()" ends the block.
  const source = `function f() {}\nexport  const meta={ name: '}\\'}', /* } */ description: "d", // }'\n phases: [] }; f()`;
  expect(await parseWorkflowScript(source)).toEqual({
    meta: { name: "}'}", description: 'd', phases: [] },
    body: 'function f() {}\n/* meta-stripped */\n; f()',
  });
});

// The unclosed string in the second row swallows the last brace, hence "unbalanced". Dots and
// backticks are refused even inside strings. A thrown 1 is no Error, so its message carries no
// detail.
test.each([
  ['5', 'workflow script must declare'],
  ["{ name: '}", 'unbalanced braces'],
  ["{ name: 'a...' }", 'spread (...) is not allowed'],
  ["{ name: '`' }", 'backticks (template strings) are not allowed'],
  ['{ name: process.title }', /^meta is not a pure literal: .*process/],
  ['{ get name() { for (;;); } }', 'meta is not a pure literal: Script timed out after 1000 ms'],
  ['{ name: (() => { throw 1 })() }', /^meta is not a pure literal$/],
  ["{ name: 'n' }", 'meta.description must be a non-empty string'],
  ["{ name: 'n', description: 'd', whenToUse: null }", 'meta.whenToUse must be a string when present'],
  [
    "{ name: 'n', description: 'd', phases: [{ title: 't' }, null] }",
    'meta.phases[1].title must be a non-empty string',
  ],
])('the meta block %s is refused', async (block, message) => {
  await expect(parseWorkflowScript(`export const meta = ${block}`)).rejects.toThrow(message);
});
