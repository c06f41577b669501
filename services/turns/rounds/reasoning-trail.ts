const MAX_REASONING_BYTES = 65_536;
/** Leaves room for the marker. */
const KEPT_BYTES = MAX_REASONING_BYTES - 50;

/** The reasoning of a turn's rounds as one text, for its final message. */
export function concatReasoningTrail(roundReasonings: string[]): string | undefined {
  const trail = roundReasonings
    .map((reasoning) => reasoning.trim())
    .filter(Boolean)
    .map((reasoning, index) => `--- round ${index + 1} ---\n${reasoning}`)
    .join('\n\n');
  const bytes = Buffer.from(trail);
  if (bytes.length <= MAX_REASONING_BYTES) return trail || undefined;

  const kept = bytes.toString('utf8', 0, KEPT_BYTES).replace(/\uFFFD+$/, '');
  const omittedKb = Math.round((bytes.length - Buffer.byteLength(kept)) / 1024);
  return `${kept}\n\n[truncated for length — ${omittedKb} kb omitted]`;
}
