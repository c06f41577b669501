/** Keeps the first `cap` characters. Half a surrogate pair at the cut becomes U+FFFD: providers refuse it. */
export function appendCapped(current: string, chunk: string, cap: number): { text: string; truncated: boolean } {
  const room = Math.max(0, cap - current.length);
  if (chunk.length <= room) return { text: current + chunk, truncated: false };
  return { text: current + chunk.slice(0, room).toWellFormed(), truncated: true };
}

/** Keeps the last `cap` characters, with the same care at the cut. */
export function keepEnd(text: string, cap: number): string {
  return text.length <= cap ? text : text.slice(-cap).toWellFormed();
}
