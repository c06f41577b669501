/*
 * Turns the report's durations and timestamps into short display text.
 */
import { formatElapsed } from '#ui/kit';

/** "750ms", "4.2s", "42s", "2m 5s". */
export function formatDuration(ms: number | undefined): string {
  // Zero is a real duration and gives "0ms"; a missing one gives an empty text.
  if (typeof ms !== 'number') return '';
  if (ms < 1000) return `${ms}ms`;
  if (ms < 60_000) return `${(ms / 1000).toFixed(ms < 10_000 ? 1 : 0)}s`;
  // Rounded to whole seconds first: 125,400 becomes 125,000.
  return formatElapsed(Math.round(ms / 1000) * 1000);
}

export function formatTime(epochMs: number): string {
  return new Date(epochMs).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit', second: '2-digit' });
}
