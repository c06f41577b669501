// A paste may be megabytes. No pattern here reads past the end of a line, which keeps all of them linear.

const LONG_PASTE_THRESHOLD = 500;
const MIN_LINES = 5;

const STATEMENT_END = /[{};][ \t\u00a0]*$/m;
const KEYWORD_START = /^[ \t\u00a0]*(?:import|from|const|let|var|function|class|def|public|private)\b/m;
const LONE_OPENING = /^[ \t\u00a0]*[{[][ \t\u00a0]*$/m;
const LONE_CLOSING = /^[ \t\u00a0]*[}\]][ \t\u00a0]*$/m;

export function looksLikeCode(text: string): boolean {
  if (text.length < LONG_PASTE_THRESHOLD || text.split('\n', MIN_LINES).length < MIN_LINES) return false;
  const hasBlock = LONE_OPENING.test(text) && LONE_CLOSING.test(text);
  return hasBlock || STATEMENT_END.test(text) || KEYWORD_START.test(text) || hasTag(text);
}

export function hasTag(text: string): boolean {
  const start = text.search(/<\/?[a-z]/i);
  return start >= 0 && text.includes('>', start);
}
