/*
 * Puts a cron expression into a short English phrase. Known expressions are looked up as text,
 * before any parsing; the rest go through parseCron, which throws on a bad one, and the value sets
 * of its first two fields are worded one by one.
 */
import { parseCron } from './cron';

const COMMON_PRESETS = new Map([
  ['* * * * *', 'Every minute'],
  ['*/5 * * * *', 'Every 5 minutes'],
  ['*/10 * * * *', 'Every 10 minutes'],
  ['*/15 * * * *', 'Every 15 minutes'],
  ['*/30 * * * *', 'Every 30 minutes'],
  ['0 * * * *', 'Every hour, on the hour'],
  ['0 */2 * * *', 'Every 2 hours'],
  ['0 9 * * *', 'Daily at 09:00'],
  ['0 9 * * 1-5', 'Weekdays at 09:00'],
  ['0 0 * * *', 'Daily at midnight'],
  ['0 0 * * 0', 'Weekly at midnight Sunday'],
  ['0 0 1 * *', 'Monthly on the 1st'],
]);

/** Apart from the presets it tells only of minutes and hours. */
export function describeCron(expression: string): string {
  const preset = COMMON_PRESETS.get(expression.trim().replace(/\s+/g, ' '));
  if (preset) return preset;
  const cron = parseCron(expression);
  return `${describeFieldSet(cron.minutes, 'minute', 60)}, ${describeFieldSet(cron.hours, 'hour', 24)}`;
}

function describeFieldSet(set: Set<number>, label: string, fullSize: number): string {
  const values = [...set].sort((a, b) => a - b);
  if (values.length === fullSize) return `every ${label}`;
  if (values.length === 1) return `at ${label} ${values[0]}`;
  // Two values have one gap, which proves no rhythm, so 50,55 is listed. 5,15,25,35,45,55 becomes
  // "every 10 minutes", without its start at 5.
  const [first = 0, second = 0] = values;
  const step = second - first;
  const isEven = values.every((value, index) => value === first + index * step);
  return values.length > 2 && step > 1 && isEven ? `every ${step} ${label}s` : `${label}s ${values}`;
}
