import { formatSpan } from '#ui/kit';

const MINUTE_MS = 60_000;
const WEEK_MS = 7 * 1440 * MINUTE_MS;

/** "now", "59m", "3h", "6d", and after a week the date. */
export function formatSessionWhen(time: number, now = Date.now()): string {
  const age = now - time;
  if (age < MINUTE_MS) return 'now';
  return age < WEEK_MS ? formatSpan(age) : new Date(time).toLocaleDateString();
}
