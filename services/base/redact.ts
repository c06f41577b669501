// Takes the values of assignments such as `API_KEY=…` or `"password": "…"` out of plain text.
// The text may be hostile, so the time must stay linear. One pattern for "a name that contains a secret word"
// would backtrack for seconds; here every name is found once, and only then searched for such a word.

const ASSIGNMENT = /(?<![\w.-])([\w.-]+)(?:\\?["'])?\s*[:=]\s*/g;
const SECRET_NAME =
  /(api|private)[_-]?key|session[_-]?id|secret|token|password|passwd|authorization|bearer|credential|cookie/i;
/** In JSON that stands inside a JSON text, the quotes are escaped. */
const QUOTES = ['"', "'", '\\"'];
const BARE_VALUE = /(?:(?:bearer|basic|digest|token)\s+)?[^\s"',;}]+/iy;

/** Replaces each secret value by "[redacted]". Names, separators and quotes stay as they stood. */
export function redactSecrets(text: string): string {
  let redacted = '';
  let done = 0;
  for (const { 0: assignment, 1: name = '', index } of text.matchAll(ASSIGNMENT)) {
    const afterSeparator = index + assignment.length;
    if (afterSeparator < done || !SECRET_NAME.test(name)) continue;
    const quote = QUOTES.find((mark) => text.startsWith(mark, afterSeparator)) ?? '';
    const start = afterSeparator + quote.length;
    const end = quote ? closingQuote(text, start, quote) : bareValueEnd(text, start);
    if (end === start) continue;
    redacted += `${text.slice(done, start)}[redacted]`;
    done = end;
  }
  return redacted + text.slice(done);
}

/** The end of the text when the quote is never closed: the output may have been cut inside the secret. */
function closingQuote(text: string, start: number, quote: string): number {
  for (let at = start; at < text.length; at += text[at] === '\\' ? 2 : 1) {
    if (text.startsWith(quote, at)) return at;
  }
  return text.length;
}

function bareValueEnd(text: string, start: number): number {
  BARE_VALUE.lastIndex = start;
  return BARE_VALUE.test(text) ? BARE_VALUE.lastIndex : start;
}
