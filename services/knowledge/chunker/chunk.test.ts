/*
 * Pins down where texts are cut, mostly by comparing the offsets of the passages with ranges
 * worked out by hand. The texts are runs of "x" with known lengths, so a boundary can be checked
 * by adding up. Further tests cover what is attached to a passage: heading paths for Markdown,
 * line ranges for code files, and the page.
 */
import { expect, test } from 'vitest';
import { chunk, chunkInSteps } from './chunk';

const DEFAULTS = { chunkSize: 800, chunkOverlap: 100 };
const x = (length: number) => 'x'.repeat(length);
/**
 * Five paragraphs of 295 characters with their blank lines, 1475 in all. Two make 590, and a third
 * would pass 800.
 */
const paragraphs = `${x(293)}\n\n`.repeat(5);

// Columns are name, text, size, overlap and expected ranges. An emoji has length 2, so one
// starting at 799 moves the cut there instead of being split at 800. In the row of tiny pieces the
// overlap shrinks to 20, because 20 + 780 already fill the 800.
test.each([
  ['too short a text', x(49), 800, 100, ''],
  ['a text that fits', x(50), 800, 100, '0-50'],
  ['paragraphs', paragraphs, 800, 100, '0-590 295-885 590-1180 885-1475'],
  ['paragraphs without overlap', paragraphs, 800, 0, '0-590 590-1180 1180-1475'],
  ['a line, a sentence, then words', `${x(59)}\n${x(58)}. ${x(59)} ${x(60)}`, 100, 0, '0-60 60-120 120-180 180-240'],
  ['one long word', x(2000), 800, 100, '0-800 800-1600 1600-2000'],
  ['a short rest', x(849), 800, 0, '0-800'],
  ['an emoji across the limit', `${x(799)}😀${x(900)}`, 800, 100, '0-799 799-1599 1599-1701'],
  ['windows over the ceiling', x(4900), 3000, 100, '0-1500 1500-3000 3000-4900'],
  ['an overlap beyond half the size', 'word '.repeat(40), 100, 95, '0-100 50-150 100-200'],
  ['tiny pieces before a long one', `${'ab\n\n'.repeat(100)}${x(780)}`, 800, 100, '0-400 380-1180'],
  ['a size that holds no emoji', '😀'.repeat(50), 1, 0, ''],
])('%s', (_, text, chunkSize, chunkOverlap, ranges) => {
  const chunks = chunk({ text, sourceKind: 'paste' }, { chunkSize, chunkOverlap });
  expect(chunks.map(({ startOffset, endOffset }) => `${startOffset}-${endOffset}`).join(' ')).toBe(ranges);
  for (const { startOffset, endOffset, ...rest } of chunks) {
    // `toStrictEqual` also rejects keys that are present but undefined, so plain text must carry
    // no page, heading or line keys.
    expect(rest).toStrictEqual({ text: text.slice(startOffset, endOffset) });
  }
});

test.each([0, Number.NaN])('a chunk size of %d is refused', (chunkSize) => {
  expect(() => chunk({ text: x(99), sourceKind: 'paste' }, { ...DEFAULTS, chunkSize })).toThrow('at least 1');
});

// The extension counts in any case, and a Markdown type wins over a code extension.
test.each([{ extension: '.MD' }, { mime: 'text/markdown', extension: '.ts' }])('Markdown by %o', (kind) => {
  const sections = [
    [undefined, `${x(50)}\n`],
    ['One', `# One \r\n\`\`\`sh\n# fenced\n\`\`\`\n####### seven\n#tight\n# \r\n${x(50)}\n`],
    ['One >  > Three', `###\tThree\n${x(50)}\n`],
    ['One > Two', `## Two\n${x(50)}\n`],
  ];
  // The last heading has fewer than 50 characters, so it is expected to give no passage.
  const text = `${sections.map(([, body]) => body).join('')}# Only a heading`;
  const chunks = chunk({ text, sourceKind: 'file', ...kind }, DEFAULTS);
  expect(chunks.map((found) => [found.headingPath, text.slice(found.startOffset, found.endOffset)])).toEqual(sections);
  expect(chunks[0]).not.toHaveProperty('lineStart');
});

test('hostile Markdown can be paused although it gives no chunk, and a huge title is not kept whole', () => {
  const markdown = (text: string) => ({ text, sourceKind: 'paste', extension: '.md' }) as const;
  // Every section here is far too short for a passage, so what is counted are the empty steps.
  expect([...chunkInSteps(markdown('# a\n'.repeat(100)), DEFAULTS)].length).toBeGreaterThanOrEqual(100);
  expect(chunk(markdown(`# ${x(5000)}`), DEFAULTS).at(-1)?.headingPath).toBe(x(300));
});

test('only code files have line ranges', () => {
  const code = { text: `${x(39)}\n`.repeat(4) + x(30), extension: '.ts', page: 3 };
  const options = { chunkSize: 120, chunkOverlap: 10 };
  expect(chunk({ ...code, sourceKind: 'file' }, options)).toMatchObject([
    { lineStart: 1, lineEnd: 3, page: 3 },
    { lineStart: 3, lineEnd: 5, page: 3 },
  ]);
  expect(chunk({ ...code, sourceKind: 'paste' }, options)[0]).not.toHaveProperty('lineStart');
});
