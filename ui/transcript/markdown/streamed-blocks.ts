// A streaming answer changes on every frame, and parsing a long one takes many frames. Cut into blocks, only the last
// one changes. The cuts need not be perfect, because the finished answer is parsed whole.

export interface StreamedBlock {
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

export function streamedBlocks(answer: string): StreamedBlock[] {
  const lines = answer.split('\n');
  if (UNDECIDED_LINE.test(lines.at(-1) ?? '')) lines.pop();

  const blocks: StreamedBlock[] = [];
  let fence: { at: number; indent: number; marks: string } | undefined;
  let [start, offset] = [0, 0];
  let [afterBlank, inList] = [false, false];

  for (const line of lines) {
    const [, prefix = '', marks = '', info = ''] = FENCE.exec(line) ?? [];
    if (fence) {
      if (marks.startsWith(fence.marks) && !info.trim() && prefix.length < fence.indent + 4) fence = undefined;
    } else {
      const isItem = LIST_ITEM.test(line);
      const continuesList = inList && isItem && offset - start < MAX_LIST_LENGTH;
      if (afterBlank && /^\S/.test(line) && !continuesList) {
        blocks.push({ start, text: answer.slice(start, offset) });
        [start, inList] = [offset, false];
      }
      inList ||= isItem;
      const isInlineCode = marks.startsWith('`') && info.includes('`');
      if (marks && !isInlineCode) fence = { at: offset, indent: prefix.length, marks };
    }
    afterBlank = !line.trim();
    offset += line.length + 1;
  }
  return [...blocks, { start, text: answer.slice(start, offset), openFenceAt: fence && fence.at - start }];
}
