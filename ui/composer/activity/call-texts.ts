// The short texts of a tool call, for every list that shows calls.

import { fitText, isRecord } from '#bridge';
import { counted, formatElapsed } from '#ui/kit';

const ARG_PAIR_CAP = 3;
const STRING_VALUE_CAP = 60;
const SUMMARY_CAP = 60;

function formatArgValue(value: unknown): string {
  if (typeof value === 'string') return JSON.stringify(fitText(value.replace(/\s+/g, ' ').trim(), STRING_VALUE_CAP));
  if (Array.isArray(value)) return `[${counted(value.length, 'item')}]`;
  if (isRecord(value)) return `{${counted(Object.keys(value).length, 'key')}}`;
  return String(value);
}

/** The arguments on one line. */
export function collapsedSummary(args: unknown): string {
  const pairs = isRecord(args) ? Object.entries(args) : [];
  if (pairs.length === 0) return '{empty}';
  const pieces = pairs.slice(0, ARG_PAIR_CAP).map(([key, value]) => `${key}=${formatArgValue(value)}`);
  if (pairs.length > ARG_PAIR_CAP) pieces.push(`+${pairs.length - ARG_PAIR_CAP} more`);
  return fitText(pieces.join(', '), SUMMARY_CAP);
}

/** "999ms", "59s", "62m 3s". */
export function formatCallElapsed(ms: number): string {
  return ms < 1000 ? `${Math.max(0, Math.round(ms))}ms` : formatElapsed(ms);
}
