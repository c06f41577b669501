// A splitter of shell words, not a shell: it knows quotes, escapes, leading assignments and what joins commands.

export interface ParsedCommand {
  /** The first word after any environment assignments; empty when there is none. */
  head: string;
  /** The second word, unless it is an option. */
  sub?: string;
  /** All further words, options or not. */
  flags: string[];
  /** The line runs more than one program, so its output is not that of the head alone. */
  isChain: boolean;
}

const ENV_ASSIGN_RE = /^[A-Za-z_]\w*=.*$/;
const BLANKS = [' ', '\t', '\n'];
const ESCAPED_IN_DOUBLE_QUOTES = ['"', '\\', '$', '`'];

export function parseCommand(line: string): ParsedCommand {
  const { words, isChain } = lex(line);
  const headAt = words.findIndex((word) => !ENV_ASSIGN_RE.test(word));
  const [head = '', ...rest] = headAt < 0 ? [] : words.slice(headAt);
  const sub = rest[0]?.startsWith('-') ? undefined : rest.shift();
  return { head, sub, flags: rest, isChain };
}

function lex(line: string): { words: string[]; isChain: boolean } {
  const words: string[] = [];
  let word = '';
  let quote = '';
  let isChain = false;
  /** After a line feed or a closing "&", any further word begins another command. */
  let commandEnded = false;

  function endWord(): void {
    if (word === '') return;
    if (commandEnded) isChain = true;
    words.push(word);
    word = '';
  }

  for (let at = 0; at < line.length; at++) {
    const char = line.charAt(at);
    const next = line.charAt(at + 1);
    if (char === quote) {
      quote = '';
    } else if (quote) {
      const escapes = quote === '"' && char === '\\' && ESCAPED_IN_DOUBLE_QUOTES.includes(next);
      word += escapes ? line.charAt(++at) : char;
    } else if (char === "'" || char === '"') {
      quote = char;
    } else if (char === '\\' && next !== '') {
      if (next !== '\n') word += next;
      at++;
    } else if (BLANKS.includes(char)) {
      endWord();
      if (char === '\n' && words.length > 0) commandEnded = true;
    } else if (char === ';' || char === '|' || (char === '&' && next === '&')) {
      endWord();
      isChain = true;
      if (char === '&') at++;
    } else if (char === '&' && BLANKS.includes(next)) {
      word += char;
      endWord();
      commandEnded = true;
    } else {
      word += char;
    }
  }
  endWord();
  return { words, isChain };
}
