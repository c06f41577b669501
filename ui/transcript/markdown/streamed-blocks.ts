// A streaming answer changes on every frame, and parsing a long one takes many frames. Cut into blocks, only the last
// one changes. The cuts need not be perfect: a finished answer keeps them only where they cannot change its meaning.

interface StreamedBlock {
  /** Where the block begins in the answer. */
  start: number;
  text: string;
  /** Where in `text` a code fence begins that has not closed yet. */
  openFenceAt?: number;
}

const LIST_ITEM = /^(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const FENCE = /^([ \t>]*(?:(?:[-*+]|\d{1,9}[.)]) +)?)(`{3,}|~{3,})(.*)/;
/** What such a line means depends on the next character: a lone "-" turns the line above it into a heading. */
const UNDECIDED_LINE = /^[\s>#:|=`~-]*$/;
/** A list is spaced and numbered as a whole, so it stays in one block until that gets slow. */
const MAX_LIST_LENGTH = 4000;

/** A shorter answer is parsed whole within a few frames. */
const LONG_ANSWER_LENGTH = 10_000;
/** A definition serves the whole text, and a block of HTML may run on over empty lines. */
const REACHES_ACROSS_BLOCKS = /\]:|^\s*</;

export function streamedBlocks(answer: string): StreamedBlock[] {
  const lines = answer.split('\n');
  if (UNDECIDED_LINE.test(lines.at(-1) ?? '')) lines.pop();
  return cut(answer, lines).blocks;
}

export function finishedBlocks(answer: string): StreamedBlock[] {
  const whole = [{ start: 0, text: answer }];
  if (answer.length < LONG_ANSWER_LENGTH) return whole;
  const { blocks, exact } = cut(answer, answer.split('\n'));
  // A fence that is still open will not grow any more.
  return exact ? blocks.map(({ start, text }) => ({ start, text })) : whole;
}

/** `exact` says that the blocks, parsed one by one, are sure to read as the whole text does. */
function cut(answer: string, lines: string[]): { blocks: StreamedBlock[]; exact: boolean } {
  const blocks: StreamedBlock[] = [];
  let fence: { at: number; indent: number; marks: string } | undefined;
  let [start, offset] = [0, 0];
  let [afterBlank, inList, exact] = [false, false, true];

  for (const line of lines) {
    const [, prefix = '', marks = '', info = ''] = FENCE.exec(line) ?? [];
    // A fence behind a quote mark or a bullet ends by rules that are not followed here.
    if (prefix.trim()) exact = false;
    if (fence) {
      // A list item that ends takes its fence with it.
      if (line.trim() && line.search(/\S/) < fence.indent) exact = false;
      if (marks.startsWith(fence.marks) && !info.trim() && prefix.length < fence.indent + 4) fence = undefined;
    } else {
      const isItem = LIST_ITEM.test(line);
      if (REACHES_ACROSS_BLOCKS.test(line)) exact = false;
      const continuesList = inList && isItem && offset - start < MAX_LIST_LENGTH;
      if (afterBlank && /^\S/.test(line) && !continuesList) {
        blocks.push({ start, text: answer.slice(start, offset) });
        if (inList && isItem) exact = false;
        [start, inList] = [offset, false];
      }
      inList ||= isItem;
      const isInlineCode = marks.startsWith('`') && info.includes('`');
      if (marks && !isInlineCode) fence = { at: offset, indent: prefix.length, marks };
    }
    afterBlank = !line.trim();
    offset += line.length + 1;
  }
  blocks.push({ start, text: answer.slice(start, offset), openFenceAt: fence && fence.at - start });
  return { blocks, exact };
}
