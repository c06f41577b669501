// Takes the values of assignments such as `API_KEY=…` or `"password": "…"` out of plain text.
// The text may be hostile, so the time must stay linear. One pattern for "a name that contains a secret word"
// would backtrack for seconds; here every name is found once, and only then searched for such a word.

/** In JSON that stands inside a JSON text, the quotes are escaped. */
const ASSIGNMENT = /(?<![\w.-])([\w.-]+)((?:\\*["'])?\s*[:=]\s*)(\\*["'])?/g;
const QUOTE = /(?<!\\)\\*["']/g;
const BARE_VALUE = /(?:(?:bearer|basic|digest|token)\s+)?[^\s"',;}]+/iy;

export const SECRET_NAME =
  /(api|private)[_-]?key|session[_-]?id|secret|token|password|passwd|authorization|bearer|credential|cookie/i;

export interface Assignment {
  name: string;
  /** All between the name and the value's opening quote. */
  separator: string;
  /** As it is written, with its backslashes. Empty before a bare value. */
  quote: string;
  /** Where the value begins, after its quote. */
  start: number;
}

/** Replaces each secret value by "[redacted]". Names, separators and quotes stay as they stood. */
export function redactSecrets(text: string): string {
  return redactValues(text, '[redacted]', ({ name, quote, start }) => {
    if (!SECRET_NAME.test(name)) return undefined;
    return [start, quote ? closingQuote(text, start, quote) : matchEnd(text, start, BARE_VALUE)];
  });
}

/** Puts `marker` in place of the stretch that `secretOf` names for an assignment. */
export function redactValues(
  text: string,
  marker: string,
  secretOf: (assignment: Assignment) => [from: number, to: number] | undefined,
): string {
  let redacted = '';
  let done = 0;
  for (const { 0: whole, 1: name = '', 2: separator = '', 3: quote = '', index } of text.matchAll(ASSIGNMENT)) {
    const start = index + whole.length;
    if (start < done) continue;
    const [from, to] = secretOf({ name, separator, quote, start }) ?? [0, 0];
    if (from === to) continue;
    redacted += text.slice(done, from) + marker;
    done = to;
  }
  return redacted + text.slice(done);
}

/** The end of the text when the quote is never closed: the output may have been cut inside the secret. */
export function closingQuote(text: string, start: number, quote: string): number {
  // Each level of escaping doubles the backslashes, also those of a value that ends in one.
  const escapedBackslash = 2 * quote.length;
  QUOTE.lastIndex = start;
  for (let found = QUOTE.exec(text); found; found = QUOTE.exec(text)) {
    const [mark] = found;
    if (mark.endsWith(quote) && (mark.length - quote.length) % escapedBackslash === 0)
      return QUOTE.lastIndex - quote.length;
  }
  return text.length;
}

/** Where a sticky pattern's match from `start` ends; `start` when there is none. */
export function matchEnd(text: string, start: number, pattern: RegExp): number {
  pattern.lastIndex = start;
  return pattern.test(text) ? pattern.lastIndex : start;
}
