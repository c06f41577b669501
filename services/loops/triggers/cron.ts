// Five-field cron expressions, in the machine's time zone. All five fields must match, also the two for the day.

import { errorMessage } from '#services/base';

const MINUTE_MS = 60_000;
const SEARCH_SPAN_MS = 366 * 24 * 60 * MINUTE_MS;

export interface Cron {
  minutes: Set<number>;
  hours: Set<number>;
  dayOfMonth: Set<number>;
  month: Set<number>;
  /** Sunday is 0. */
  dayOfWeek: Set<number>;
}

export function parseCron(expression: string): Cron {
  const fields = expression.trim().split(/\s+/);
  if (fields.length !== 5) {
    throw new Error(`Cron needs 5 fields (min hour dom month dow), got ${fields.length}: "${expression}"`);
  }
  const [minutes = '', hours = '', dayOfMonth = '', month = '', dayOfWeek = ''] = fields;
  return {
    minutes: parseField(minutes, 0, 59),
    hours: parseField(hours, 0, 23),
    dayOfMonth: parseField(dayOfMonth, 1, 31),
    month: parseField(month, 1, 12),
    dayOfWeek: parseField(dayOfWeek, 0, 6),
  };
}

/** Why the expression does not parse, if it does not. */
export function cronError(expression: string): string | undefined {
  try {
    parseCron(expression);
    return undefined;
  } catch (error) {
    return errorMessage(error);
  }
}

/**
 * The first matching minute after the one that holds `from`. Null when there is none within 366 days.
 * It steps in epoch time, which never goes back as the local clock does in autumn.
 */
export function nextFireAfter(expression: string, from = Date.now()): number | null {
  const cron = parseCron(expression);
  // Such an expression means a time of day, which is owed once also when the clock shows it twice or not at all.
  const namesHours = cron.hours.size < 24;
  const start = (Math.floor(from / MINUTE_MS) + 1) * MINUTE_MS;

  for (let time = start; time < start + SEARCH_SPAN_MS; ) {
    const wall = wallClock(time);
    if (namesHours && matchesSkippedMinute(cron, time)) return time;
    if (matches(cron, wall) && !(namesHours && isRepeatedMinute(time))) return time;
    time = matchesDay(cron, wall) ? time + MINUTE_MS : Math.max(time + MINUTE_MS, nextMidnight(time));
  }
  return null;
}

/** The local clock in the UTC fields of a date, which can also hold a time that the zone leaves out. */
function wallClock(time: number): Date {
  return new Date(time - new Date(time).getTimezoneOffset() * MINUTE_MS);
}

function nextMidnight(time: number): number {
  return new Date(time).setHours(24, 0, 0, 0);
}

function matches(cron: Cron, wall: Date): boolean {
  return cron.minutes.has(wall.getUTCMinutes()) && cron.hours.has(wall.getUTCHours()) && matchesDay(cron, wall);
}

function matchesDay({ dayOfMonth, month, dayOfWeek }: Cron, wall: Date): boolean {
  return dayOfMonth.has(wall.getUTCDate()) && month.has(wall.getUTCMonth() + 1) && dayOfWeek.has(wall.getUTCDay());
}

/** Whether the clock has sprung over a match on its way to `time`. */
function matchesSkippedMinute(cron: Cron, time: number): boolean {
  const now = wallClock(time).getTime();
  for (let skipped = wallClock(time - MINUTE_MS).getTime() + MINUTE_MS; skipped < now; skipped += MINUTE_MS) {
    if (matches(cron, new Date(skipped))) return true;
  }
  return false;
}

/** Setting a local time that occurs twice gives the earlier one. */
function isRepeatedMinute(time: number): boolean {
  const local = new Date(time);
  return local.setHours(local.getHours(), local.getMinutes()) < time;
}

function parseField(field: string, min: number, max: number): Set<number> {
  const values = new Set<number>();
  for (const piece of field.split(',')) {
    const [, range, start, end, step] = /^(\*|(\d+)(?:-(\d+))?)(?:\/(\d+))?$/.exec(piece) ?? [];
    if (Number(step) === 0) throw new Error('bad step 0');
    const isSingle = range === start && step === undefined;
    const low = Number(start ?? min);
    const high = isSingle ? low : Number(end ?? max);
    if (!range || low < min || high > max || low > high || (isSingle && piece !== String(low))) {
      throw new Error(`bad field value: ${piece}`);
    }
    for (let value = low; value <= high; value += Number(step ?? 1)) values.add(value);
  }
  return values;
}
