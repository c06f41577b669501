import { afterEach, expect, test, vi } from 'vitest';
import { computePosition } from './position';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['bottom-start', 300, 500, 150, { top: 328, left: 500 }],
  ['bottom-end', 300, 500, 150, { top: 328, left: 340 }],
  ['top-start', 300, 500, 150, { top: 146, left: 500 }],
  ['top-end', 300, 500, 150, { top: 146, left: 340 }],
  ['right-start', 300, 500, 150, { top: 300, left: 544 }],
  ['left-start', 300, 500, 150, { top: 300, left: 296 }],
  // In the corner it flips and moves in; with no room on either side it rests on the bottom; it never flips down.
  ['bottom-start', 760, 1200, 150, { top: 606, left: 1072 }],
  ['bottom-start', 400, 500, 600, { top: 192, left: 500 }],
  ['top-end', 20, 0, 150, { top: 8, left: 8 }],
] as const)('%s of an anchor at top %i, left %i, %i high', (align, top, left, height, expected) => {
  vi.stubGlobal('innerWidth', 1280);
  vi.stubGlobal('innerHeight', 800);
  const anchor = { top, bottom: top + 24, left, right: left + 40 };
  expect(computePosition(anchor, { width: 200, height }, align)).toEqual(expected);
});
