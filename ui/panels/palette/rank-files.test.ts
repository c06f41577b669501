/*
 * Pins the exact points of score and the order of rankWorkspaceFiles, so a changed bonus or
 * penalty needs new numbers here.
 */
import { expect, test } from 'vitest';
import { rankWorkspaceFiles, score } from './rank-files';

test.each([
  ['app', 'docs/App.md', 49.2],
  ['app', 'lib/mapper.py', 19],
  ['app', 'a/p/p.txt', -2.6],
  [' docs\\app ', 'docs/App.md', -0.3],
  ['docs/app', 'docs\\App.md', -0.3],
  ['ab', 'a1ab', 17.8],
  ['a b', 'ab', -Infinity],
])('"%s" scores in %s', (query, path, points) => {
  expect(score(query, path)).toBeCloseTo(points);
});

test('equal scores and a blank query keep the order of the walk, up to 50 files', () => {
  // Runs from 99/a.ts down to 40/a.ts, so that sorting by path would reverse it and fail.
  const files = Array.from({ length: 60 }, (_, index) => `${99 - index}/a.ts`);
  expect(rankWorkspaceFiles(' ', files)).toEqual(files.slice(0, 50));
  expect(rankWorkspaceFiles('a', ['b.ts', ...files, 'a.ts'])).toEqual(['a.ts', ...files.slice(0, 49)]);
});
