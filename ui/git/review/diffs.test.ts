import { expect, test } from 'vitest';
import { fencedDiff, parseHunks, statusLabel } from './diffs';

test.each([
  ['??', 'U'],
  ['AM', 'M'],
  ['AD', 'A'],
  ['RD', 'D'],
  ['R ', 'R'],
  ['UU', '?'],
])('the status "%s" reads %s', ([indexStatus = '', workStatus = ''], letter) => {
  expect(statusLabel({ path: 'a', indexStatus, workStatus, staged: false, unstaged: true }).letter).toBe(letter);
});

test('hunks begin at "@@" and hold lines that look like file headers', () => {
  expect(parseHunks('diff --git a/a b/a\n--- a/a\n+++ b/a\n@@ -1 +1 @@\n--- old\n+++i\n@@ -9 +9 @@\n @@ kept')).toEqual(
    [
      { header: '@@ -1 +1 @@', lines: ['--- old', '+++i'] },
      { header: '@@ -9 +9 @@', lines: [' @@ kept'] },
    ],
  );
  expect(parseHunks('new file\n+text')).toEqual([]);
});

test.each([
  ['+a `b`', '```'],
  [' ```js\n `````', '``````'],
])('the fence around %j is %s', (diff, fence) => {
  expect(fencedDiff(diff)).toBe(`${fence}diff\n${diff}\n${fence}`);
});
