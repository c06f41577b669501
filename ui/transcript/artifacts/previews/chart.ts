// Turns the data of a chart into the shapes that show it.

import type { Fields } from '#bridge';

export interface ChartVisualization {
  type: 'bar' | 'line' | 'area' | 'pie' | 'scatter';
  xKey: string;
  yKeys: string[];
  data: Fields[];
}

export interface Mark {
  /** The data of an SVG path. */
  path: string;
  colour: string;
  tooltip: string;
}

interface Point {
  row: number;
  value: number;
  tooltip: string;
}

export const CHART = { width: 640, height: 220, margin: 24 };
const INNER_WIDTH = CHART.width - 2 * CHART.margin;
const INNER_HEIGHT = CHART.height - 2 * CHART.margin;
const BAR_GAP = 2;
const COLOURS = ['var(--accent)', '#4f9cf9', '#d38df2', '#f4a261', '#2a9d8f'];
/** Beyond this, marks are too small to point at, and an element for each would take seconds to draw. */
const MAX_SEPARATE_MARKS = 5000;

export function parseChartVisualization(content: string): ChartVisualization {
  const chart = JSON.parse(content);
  if (!Array.isArray(chart?.data) || !Array.isArray(chart.yKeys)) throw new Error('Invalid chart visualization');
  return chart;
}

/** `baseline` is the height at which the value 0 stands. A pie has none. */
export function layOutChart(chart: ChartVisualization): { marks: Mark[]; baseline?: number } {
  const series = chart.yKeys.map((key) => ({ key, points: pointsOf(chart, key) }));
  const values = series.flatMap(({ points }) => points.map(({ value }) => value));
  const least = values.reduce((a, b) => Math.min(a, b), 0);
  const most = values.reduce((a, b) => Math.max(a, b), 0);
  const y = (value: number) => CHART.margin + INNER_HEIGHT * (1 - (value - least) / Math.max(1, most - least));
  const x = horizontalScale(chart);

  const marks = series.flatMap(({ key, points }, index) => {
    const colour = colourOf(index);
    const place = ({ row, value }: Point) => `${x(row)} ${y(value)}`;
    const each = (path: (point: Point) => string) =>
      points.map((point) => ({ path: path(point), colour, tooltip: point.tooltip }));
    const fewer = (separate: Mark[]) => (values.length > MAX_SEPARATE_MARKS ? joinedByColour(separate, key) : separate);

    if (chart.type === 'pie') return fewer(pie(points, index, series.length));
    if (chart.type === 'bar') return fewer(each(({ row, value }) => bar(chart, row, index, y(0), y(value))));
    // A line of no length, drawn with round ends, is a dot.
    if (chart.type === 'scatter') return fewer(each((point) => `M${place(point)}h0`));
    return points.length > 0 ? [{ path: `M${points.map(place).join('L')}h0`, colour, tooltip: key }] : [];
  });
  return { marks, baseline: chart.type === 'pie' ? undefined : y(0) };
}

function pointsOf({ data, xKey }: ChartVisualization, key: string): Point[] {
  return data.flatMap((fields, row) => {
    const value = numberOf(fields[key]);
    return Number.isFinite(value) ? [{ row, value, tooltip: `${fields[xKey] ?? row + 1}: ${value}` }] : [];
  });
}

/** `Number` alone would take null, false and an empty text for 0. */
function numberOf(value: unknown): number {
  return typeof value === 'number' || (typeof value === 'string' && value.trim()) ? Number(value) : Number.NaN;
}

function colourOf(index: number): string {
  return COLOURS[index % COLOURS.length] ?? '';
}

/** Rows stand at even distances, except in a scatter chart whose x values are all numbers. */
function horizontalScale({ type, data, xKey }: ChartVisualization): (row: number) => number {
  const numbers = data.map((fields) => numberOf(fields[xKey]));
  const places = type === 'scatter' && numbers.every(Number.isFinite) ? numbers : data.map((_, row) => row);
  const least = Math.min(...places);
  const span = Math.max(...places) - least || 1;
  return (row) => CHART.margin + (INNER_WIDTH * ((places[row] ?? least) - least)) / span;
}

function bar({ data, yKeys }: ChartVisualization, row: number, index: number, baseline: number, end: number): string {
  const groupWidth = INNER_WIDTH / data.length;
  const width = Math.max(2, groupWidth / yKeys.length - BAR_GAP);
  const left = CHART.margin + row * groupWidth + index * (width + BAR_GAP);
  const rise = end > baseline ? Math.max(1, end - baseline) : Math.min(-1, end - baseline);
  return `M${left} ${baseline}v${rise}h${width}V${baseline}z`;
}

/** One of `count` pies that stand side by side. */
function pie(points: Point[], index: number, count: number): Mark[] {
  const room = INNER_WIDTH / count;
  const radius = Math.min(0.9 * room, INNER_HEIGHT) / 2;
  const [centreX, centreY] = [CHART.margin + room * (index + 0.5), CHART.height / 2];
  const slices = points.filter(({ value }) => value > 0);
  const total = slices.reduce((sum, { value }) => sum + value, 0);
  const rim = (sum: number) => {
    const angle = (2 * Math.PI * sum) / total;
    return `${centreX + radius * Math.sin(angle)} ${centreY - radius * Math.cos(angle)}`;
  };
  const arcTo = (sum: number) => `A${radius} ${radius} 0 0 1 ${rim(sum)}`;

  let sum = 0;
  return slices.map(({ row, value, tooltip }) => {
    // In two halves, because one arc cannot draw a whole circle.
    const path = `M${centreX} ${centreY}L${rim(sum)}${arcTo(sum + value / 2)}${arcTo(sum + value)}z`;
    sum += value;
    return { path, colour: colourOf(row), tooltip };
  });
}

function joinedByColour(marks: Mark[], tooltip: string): Mark[] {
  const paths = new Map<string, string>();
  for (const { path, colour } of marks) paths.set(colour, (paths.get(colour) ?? '') + path);
  return [...paths].map(([colour, path]) => ({ path, colour, tooltip }));
}
