/**
 * Finds the mention being typed at the caret by walking back to its at sign, which must begin a
 * word outside code.
 */
interface Mention {
  /** What stands between the at sign and the caret. */
  token: string;
  start: number;
  end: number;
}

const FENCE = '```';

export function detectAtMention(text: string, caret: number): Mention | null {
  // At the start of the text `charAt` gives an empty string, which ends the walk.
  let start = caret - 1;
  while (/[\w./\\:-]/.test(text.charAt(start))) start--;
  const beginsWord = start === 0 || /[\s({[]/.test(text.charAt(start - 1));
  if (text[start] !== '@' || !beginsWord || isInsideCodeContext(text, start)) return null;
  return { token: text.slice(start + 1, caret), start, end: caret };
}

function isInsideCodeContext(text: string, position: number): boolean {
  // An odd number of marks splits the text into an even number of parts, so the last one is open.
  const isOpen = (part: string, mark: string) => part.split(mark).length % 2 === 0;
  const before = text.slice(0, position);
  const line = before.slice(before.lastIndexOf('\n') + 1);
  return isOpen(before, FENCE) || isOpen(line.replaceAll(FENCE, ''), '`');
}
