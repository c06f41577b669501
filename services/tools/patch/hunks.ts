// Lines end at LF and nowhere else. The CR of a CR LF stays part of its line, so that whatever a patch does not
// touch is written back byte for byte, also in a file of mixed line ends.

import type { PatchHunk } from './parse';

const BYTE_ORDER_MARK = '\uFEFF';
/** A call with many more arguments than this overflows the stack. */
const LINES_PER_SPLICE = 10_000;

export class HunkMismatchError extends Error {
  constructor(
    /** Counts from 0. */
    readonly hunkIndex: number,
    /** The lines that the hunk looked for. */
    readonly expected: string[],
  ) {
    super(`patch did not apply at hunk ${hunkIndex + 1}`);
  }
}

/** The text of a file after these hunks. It keeps its byte-order mark, and a missing final line end stays missing. */
export function applyHunks(fileText: string, hunks: PatchHunk[]): string {
  const mark = fileText.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  const text = fileText.slice(mark.length);
  const lineEnd = /^[^\n]*\r\n/.test(text) ? '\r\n' : '\n';
  // An unfinished last line borrows a line end, since it may not stay the last.
  const borrowed = text === '' || text.endsWith('\n') ? '' : lineEnd;

  const lines = (text + borrowed).split('\n').slice(0, -1);
  for (const [index, hunk] of hunks.entries()) applyHunk(lines, hunk, index);
  if (lines.length === 0) return '';
  const patched = mark + lines.join('\n') + '\n';
  return patched.slice(0, patched.length - (patched.endsWith(borrowed) ? borrowed.length : 1));
}

/** In place: copying a long file for every hunk costs far more than the search. Lines without context go to the end. */
function applyHunk(lines: string[], { anchor, body }: PatchHunk, hunkIndex: number): void {
  const expected = body.filter(({ tag }) => tag !== 'add').map(({ text }) => text);
  const start = expected.length === 0 ? lines.length : placeOf(expected, lines, anchor);
  if (start === undefined) throw new HunkMismatchError(hunkIndex, expected);

  const carriageReturn = lines[0]?.endsWith('\r') ? '\r' : '';
  let end = start;
  const replacement = body.flatMap(({ tag, text }) => {
    if (tag === 'add') return [text + carriageReturn];
    end++;
    return tag === 'keep' ? lines.slice(end - 1, end) : [];
  });
  lines.splice(start, expected.length);
  for (let done = 0; done < replacement.length; done += LINES_PER_SPLICE) {
    lines.splice(start + done, 0, ...replacement.slice(done, done + LINES_PER_SPLICE));
  }
}

function placeOf(expected: string[], lines: string[], anchor: string | undefined): number | undefined {
  const anchorLine = anchor ? lines.findIndex((line) => line.includes(anchor)) : -1;
  return (anchorLine > 0 ? findBlock(expected, lines, anchorLine) : undefined) ?? findBlock(expected, lines, 0);
}

function findBlock(block: string[], lines: string[], from: number): number | undefined {
  // The line that differed last is tried first. In a run of equal lines that spares comparing the whole block anew.
  let suspect = 0;
  for (let start = from; start + block.length <= lines.length; start++) {
    if (!isSameLine(lines[start + suspect], block[suspect])) continue;
    suspect = block.findIndex((expected, offset) => !isSameLine(lines[start + offset], expected));
    if (suspect < 0) return start;
  }
  return undefined;
}

function isSameLine(fileLine = '', expected = ''): boolean {
  if (fileLine.length === expected.length) return fileLine === expected;
  return fileLine.length === expected.length + 1 && fileLine.endsWith('\r') && fileLine.startsWith(expected);
}
