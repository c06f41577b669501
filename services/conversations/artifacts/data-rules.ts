// The shapes of charts and tables, whose content is JSON that the interface draws itself.

import type { Fields } from '#bridge';
import { asString, isRecord, parseJson } from '#services/base';

/**
 * Typed as unknown so that `includes` accepts the unchecked `type` field without a cast.
 */
const CHART_TYPES: unknown[] = ['bar', 'line', 'area', 'pie', 'scatter'];
const MAX_ROWS = 5000;
const MAX_CHART_SERIES = 20;
const MAX_TABLE_COLUMNS = 50;

/**
 * The order matters: `data` and `yKeys` are known to be lists before `every` is called on them.
 * Fields beyond these four are ignored.
 */
export function validateChart(content: string): void {
  const { type, data, xKey, yKeys } = parseJsonObject(content, 'chart content');
  if (!CHART_TYPES.includes(type)) throw new Error('chart type must be bar, line, area, pie, or scatter');
  if (!isListOf(data, 1, MAX_ROWS)) throw new Error(`chart data must contain 1 to ${MAX_ROWS} rows`);
  if (!data.every(isRecord)) throw new Error('chart rows must be JSON objects');
  if (!asString(xKey)) throw new Error('chart xKey is required');
  // An empty name is falsy, so `every` refuses it along with the missing ones.
  if (!isListOf(yKeys, 1, MAX_CHART_SERIES) || !yKeys.every(asString)) {
    throw new Error(`chart yKeys must contain 1 to ${MAX_CHART_SERIES} non-empty strings`);
  }
}

/**
 * Columns come first because the rows are checked against their keys. A row may leave columns out:
 * with the single column `a`, both `{}` and `{ a: null }` pass, while `{ b: 1 }` is refused.
 */
export function validateTable(content: string): void {
  const { columns, rows } = parseJsonObject(content, 'table content');
  const keys = columnKeys(columns);
  if (!isListOf(rows, 0, MAX_ROWS)) throw new Error(`table rows must be an array with at most ${MAX_ROWS} entries`);
  for (const row of rows) {
    if (!isRecord(row)) throw new Error('table rows must be objects');
    for (const [name, cell] of Object.entries(row)) {
      if (!keys.has(name)) throw new Error(`table row contains unknown column: ${name}`);
      // `typeof null` is 'object', so null has to be let through by name; what is left to refuse
      // are nested objects and lists.
      if (cell !== null && typeof cell === 'object') throw new Error('table cells must be scalar JSON values');
    }
  }
}

/**
 * Collects the keys in a set, so that each cell's name costs one lookup. A repeated key is
 * refused, since a row can hold only one value under it for both columns.
 */
function columnKeys(columns: unknown): Set<string> {
  if (!isListOf(columns, 1, MAX_TABLE_COLUMNS)) {
    throw new Error(`table columns must contain 1 to ${MAX_TABLE_COLUMNS} entries`);
  }
  const keys = new Set<string>();
  for (const column of columns) {
    if (!isRecord(column)) throw new Error('table columns must be objects');
    const key = asString(column.key);
    if (!key) throw new Error('table column key is required');
    if (!asString(column.label)) throw new Error('table column label is required');
    if (keys.has(key)) throw new Error(`duplicate table column key: ${key}`);
    keys.add(key);
  }
  return keys;
}

/**
 * No JSON text parses to undefined, so that value can stand for malformed input, and the valid
 * text `null` gets the second message instead.
 */
function parseJsonObject(content: string, label: string): Fields {
  const value = parseJson(content);
  if (value === undefined) throw new Error(`${label} must be valid JSON`);
  if (!isRecord(value)) throw new Error(`${label} must be a JSON object`);
  return value;
}

/**
 * Both bounds are inclusive: 5000 rows pass and 5001 do not.
 */
function isListOf(value: unknown, minLength: number, maxLength: number): value is unknown[] {
  return Array.isArray(value) && value.length >= minLength && value.length <= maxLength;
}
