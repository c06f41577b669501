/*
 * Runs spilling, paging and clean-up against real files in the user data folder. Texts go in
 * through `spill`, which asks for the threshold at each call and so follows settings patched
 * within a test, and come back through `read`, which parses the JSON answer.
 */
import { mkdirSync, readdirSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { patchSettings } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { gcSpillDir } from './clean-up';
import { readSpilledResult } from './read';
import { maybeSpillToolResult, spillDir, spillThreshold } from './spill';

const desktop = useDesktop();

const spill = (text: string, ref?: string) => maybeSpillToolResult(text, { threshold: spillThreshold(), ref });
const read = (ref: string, start?: number, end?: number) => JSON.parse(readSpilledResult(ref, start, end));

test('the threshold counts bytes and follows the settings', () => {
  expect(['x'.repeat(8192), 'x'.repeat(8193)].map((text) => spill(text).spilled)).toEqual([false, true]);
  // These 9000 bytes exceed the threshold, yet head and tail together hold up to 3072 characters,
  // so nothing is elided.
  expect(spill('語'.repeat(3000)).result).toContain('[… 0 of 3000 characters elided.');
  patchSettings({ toolResultSpillBytes: 100_000 });
  // The setting lies above the 65,536-byte floor of this tool and wins. Switched off, the
  // threshold is 0 and the floor does not apply.
  expect(spillThreshold('read_tool_result')).toBe(100_000);
  patchSettings({ toolResultSpill: false });
  expect([spillThreshold('read_tool_result'), spill('x'.repeat(200_000)).spilled]).toEqual([0, false]);
});

test('neither cut of a preview splits a character', () => {
  const { result } = spill(`a${'😀'.repeat(5000)}b`);
  expect(result.isWellFormed()).toBe(true);
  // Both cuts fall inside a pair, so the head keeps 2047 units and the tail 1023: 10002 - 2047 -
  // 1023 = 6932.
  expect(result).toContain('6932 of 10002');
});

test('a stored message is always previewed under its own id, from one file', () => {
  const [first, again] = [1, 2].map(() => spill('x'.repeat(30_000), 'message-1').result);
  expect(again).toBe(first);
  expect(readdirSync(spillDir())).toEqual(['message-1.txt']);
});

test('a result that cannot be kept still gives its preview', () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const text = 'x'.repeat(10_000);
  const marker = '[… 6928 of 10000 characters elided. The rest could not be kept. …]';
  expect(spill(text, '../outside').result).toContain(marker);
  // The bad reference failed before the folder was made, so a plain file can take its place and
  // make the next spill fail too.
  writeFileSync(join(desktop.userData, 'tool-results'), 'in the way');
  expect(spill(text).result).toContain(marker);
  expect(logged).toHaveBeenCalledTimes(2);
});

test('odd references and ranges are answered, never thrown', () => {
  spill('0123456789'.repeat(1000), 'digits');
  expect(read('../digits')).toEqual({ error: 'invalid ref' });
  expect(read('gone')).toEqual({ error: 'tool result not found (it may have expired)', ref: 'gone' });
  const ranges = [read('digits', -4, 2.9), read('digits', 9998), read('digits', 5, -1), read('digits', 20_000)];
  expect(ranges.map(({ content }) => content)).toEqual(['01', '89', '', '']);
});

test('a file above 4 MiB is read by bytes, without the halves of characters', () => {
  spill('語'.repeat(1_500_000), 'large');
  // The text takes 4,500,000 bytes, above the limit of 4,194,304 for reading it whole.
  expect(read('large', 1, 4)).toMatchObject({ start: 1, end: 4, totalCharsApprox: 4_500_000, content: '語語語' });
  expect(read('large', 9_000_000).content).toBe('');
});

test('the clean-up takes what is too old, then the oldest until the rest fits', () => {
  // Each pair is the age in days and the size in MiB.
  const files = { 'expired.txt': [8, 1], 'old.txt': [3, 100], 'newer.txt': [2, 200], 'other.log': [9, 900] } as const;
  for (const [name, [days, mebibytes]] of Object.entries(files)) {
    const path = join(spillDir(), name);
    writeFileSync(path, '');
    truncateSync(path, mebibytes * 2 ** 20);
    utimesSync(path, 0, Date.now() / 1000 - days * 86_400);
  }
  mkdirSync(join(spillDir(), 'folder.txt'));
  // Of 301 MiB, the expired file takes 1 and the oldest remaining one 100, which leaves 200, below
  // the cap of 256. The log and the folder are not counted.
  expect(gcSpillDir()).toEqual({ scanned: 3, deletedByAge: 1, deletedBySize: 1, remainingBytes: 200 * 2 ** 20 });
  expect(readdirSync(spillDir())).toEqual(['folder.txt', 'newer.txt', 'other.log']);
});
