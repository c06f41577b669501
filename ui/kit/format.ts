const KB = 1024;
const MB = 1024 * KB;

/** "512 B", "2 KB", "1.0 MB". */
export function formatSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${Math.round(bytes / KB)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}

/** "999", "1.3k", "1.0M". */
export function formatCount(count: number, millionDigits = 1): string {
  if (count < 1000) return String(count);
  const [unit, suffix, digits] = count < 1_000_000 ? [1000, 'k', 1] : [1_000_000, 'M', millionDigits];
  const scale = 10 ** digits;
  return `${(Math.round((count * scale) / unit) / scale).toFixed(digits)}${suffix}`;
}

/** "59s", "2m 5s". */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}

/** A span of time in its largest unit: "59s", "2m", "23h", "6d". Each unit is rounded from the one below it. */
export function formatSpan(ms: number, round = Math.floor, hoursBeforeDays = 24): string {
  const seconds = round(ms / 1000);
  if (seconds < 60) return `${seconds}s`;
  const minutes = round(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  const hours = round(minutes / 60);
  return hours < hoursBeforeDays ? `${hours}h` : `${round(hours / 24)}d`;
}

/** The local date and time, or a dash when there is none. */
export function formatTimestamp(epochMs: number | null | undefined): string {
  return epochMs ? new Date(epochMs).toLocaleString() : '—';
}

/** How much of a budget is spent, at most 100. Null when there is no budget. */
export function spentPercent(spent: number, budget: number | null): number | null {
  return budget !== null && budget > 0 ? Math.min(100, Math.round((spent * 100) / budget)) : null;
}

/** "a DeepSeek", "an OpenAI". The article follows the sound, so some consonants that are spelled out take "an" too. */
export function withArticle(name: string): string {
  return `${/^([aeio]|xAI|NVIDIA|LM )/i.test(name) ? 'an' : 'a'} ${name}`;
}

/** "1 skill", "0 skills". */
export function counted(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}
