/*
 * A widget that withholds its callbacks gets the first line at once, then the newest 500,000
 * characters: 5000 lines of 100.
 */
import { expect, test } from 'vitest';
import { pacedWriter } from './paced-writer';

test.each([
  ['all of a burst', 1000, 1000],
  ['the end of a flood', 20_000, 5001],
])('a slow widget reads %s, in order', (_, printed, read) => {
  let screen = '';
  const waiting: (() => void)[] = [];
  const write = pacedWriter({
    write(piece, done) {
      screen += piece;
      waiting.push(done!);
    },
  });
  const lines = Array.from({ length: printed }, (_, number) => `${number}\n`.padStart(100));
  write(lines[0]!);
  for (let from = 1; from < printed; from += 100) write(lines.slice(from, from + 100).join(''));
  // The loop also visits callbacks that these calls add, so it runs until the backlog is empty.
  for (const done of waiting) done();
  expect(screen === lines[0] + lines.slice(1 - read).join('')).toBe(true);
});
