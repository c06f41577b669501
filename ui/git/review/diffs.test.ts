/*
 * Checks the helpers that label a git status, find lines and hunks by their place in the text, and
 * fence a diff for markdown.
 */
import { expect, test } from 'vitest';
import { fencedDiff, hunkAt, indexLines, lineAt, statusLabel } from './diffs';

// The order of the labels decides, not that of the letters: "AD" reads A, because A is tried
// before D.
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
  const hunks = ['@@ -1 +1 @@\n--- old\n+++i', '@@ -9 +9 @@\n @@ kept'];
  const diff = ['diff --git a/a b/a\n--- a/a\n+++ b/a', ...hunks].join('\n');
  const { starts, longest, hasHunks } = indexLines(diff);
  expect(starts.map((start) => lineAt(diff, start))).toEqual(hunks.join('\n').split('\n'));
  // The first hunk has three lines, so `starts[3]` is the second header. The longest line, "@@ -1
  // +1 @@", has 11 characters.
  expect([hunkAt(diff, starts[0]!), hunkAt(diff, starts[3]!), longest, hasHunks]).toEqual([...hunks, 11, true]);
  expect(indexLines('new file\n+@@')).toEqual({ starts: [0, 9], longest: 8, hasHunks: false });
});

test.each([
  ['+a `b`', '```'],
  [' ```js\n `````', '``````'],
])('the fence around %j is %s', (diff, fence) => {
  expect(fencedDiff(diff)).toBe(`${fence}diff\n${diff}\n${fence}`);
});
