/** "999", "1.3k", "1.0M". */
export function formatCount(count: number): string {
  if (count < 1000) return String(count);
  const [unit, suffix] = count < 1_000_000 ? [1000, 'k'] : [1_000_000, 'M'];
  // 1250 is 12.5 tenths of a thousand, rounded to 13, hence "1.3k".
  return `${(Math.round((count * 10) / unit) / 10).toFixed(1)}${suffix}`;
}
