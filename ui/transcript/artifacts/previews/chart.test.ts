/*
 * Lays out small charts with one series and compares exact paths and tooltips, so that a change in
 * scale or number format shows.
 */
import { expect, test } from 'vitest';
import { type ChartVisualization, layOutChart } from './chart';

function draw(type: ChartVisualization['type'], ...rows: [x: unknown, y: unknown][]) {
  const { marks, baseline } = layOutChart({ type, xKey: 'x', yKeys: ['y'], data: rows.map(([x, y]) => ({ x, y })) });
  return { baseline, marks: marks.map(({ tooltip, path }) => `${tooltip} ${path}`) };
}

test('a negative bar hangs below the baseline, and what is no number leaves a gap', () => {
  // The values span -1 to 3 over a height of 172, so 0 stands at 24 + 172 × 3/4 = 153. Four rows
  // share a width of 592, and 148 less the gap of 2 gives bars 146 wide.
  expect(draw('bar', ['a', 3], ['b', null], ['c', false], [null, '-1'])).toEqual({
    baseline: 153,
    marks: ['a: 3 M24 153v-129h146V153z', '4: -1 M468 153v43h146V153z'],
  });
});

test('a line joins the neighbours of a missing value', () => {
  expect(draw('line', [1, 0], [2, ''], [3, 2]).marks).toEqual(['y M24 196L616 24h0']);
});

test('scattered points stand at their x values when all are numbers, else by row', () => {
  expect(draw('scatter', [0, 1], [40, 1], [10, 0]).marks).toEqual([
    '0: 1 M24 24h0',
    '40: 1 M616 24h0',
    '10: 0 M172 196h0',
  ]);
  // One text among the x values puts all points at their rows: row 1 of 0 to 2 stands at 24 + 592
  // / 2 = 320.
  expect(draw('scatter', [0, 1], ['b', 1], [10, 0]).marks[1]).toBe('b: 1 M320 24h0');
});

test('a pie has a slice for each value above 0', () => {
  const { marks, baseline } = draw('pie', ['a', 1], ['b', 0], ['c', -2], ['d', 1]);
  expect(baseline).toBeUndefined();
  expect(marks).toEqual([
    expect.stringMatching(/^a: 1 M320 110L320 24A.* 320 196z$/),
    expect.stringMatching(/^d: 1 M320 110L320 196A.* 320 24z$/),
  ]);
});
