/** "5m ago", "in 30s". Each unit is rounded from the one below it. */
export function formatRelative(time: number | undefined, now = Date.now()): string {
  if (!time) return '';
  const span = roundedSpan(Math.abs(time - now));
  return time < now ? `${span} ago` : `in ${span}`;
}

function roundedSpan(ms: number): string {
  const seconds = Math.round(ms / 1000);
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${hours}h` : `${Math.round(hours / 24)}d`;
}
