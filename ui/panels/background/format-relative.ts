/*
 * Words a moment relative to now, as past or future.
 */
import { formatSpan } from '#ui/kit';

/** "5m ago", "in 30s". */
export function formatRelative(time: number | undefined, now = Date.now()): string {
  // A time of zero counts as unset too.
  if (!time) return '';
  const span = formatSpan(Math.abs(time - now), Math.round);
  return time < now ? `${span} ago` : `in ${span}`;
}
