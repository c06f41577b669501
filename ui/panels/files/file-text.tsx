// Laying out two megabytes of text takes a browser most of a second, and for a single line it does so again at every
// scroll step. So the text is cut into blocks of lines, and a long line into pieces, of which only those in sight are
// laid out. The whole text stays in the document, to be searched and copied.

import { type ClipboardEvent, type KeyboardEvent, memo, type ReactNode, useLayoutEffect, useRef } from 'react';
import { cutText } from '#bridge';
import styles from './files.module.css';

const BLOCK_LINES = 200;
const BLOCK_UNITS = 20_000;
const PIECE_UNITS = 2000;

/** `line` counts from 1, and is scrolled to the top. */
export const FileText = memo(function FileText({ text, line }: { text: string; line?: number }) {
  const box = useRef<HTMLPreElement>(null);

  useLayoutEffect(() => {
    if (!box.current || line === undefined) return;
    box.current.scrollTop = (line - 1) * Number.parseFloat(getComputedStyle(box.current).lineHeight);
  }, [line]);

  return (
    <pre
      ref={box}
      role="document"
      aria-label="File preview"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
      tabIndex={0}
      className={styles.text}
      onKeyDown={selectOnlyText}
      onCopy={copyExactly}
    >
      {inBlocks(text)}
    </pre>
  );
});

/** Select All would take the whole window. */
function selectOnlyText(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'a' || !(event.ctrlKey || event.metaKey)) return;
  event.preventDefault();
  getSelection()?.selectAllChildren(event.currentTarget);
}

/** The browser would copy the text as it is laid out, with a line break of its own between blocks. */
function copyExactly(event: ClipboardEvent<HTMLElement>): void {
  const range = getSelection()?.getRangeAt(0);
  if (!range || range.collapsed || !event.currentTarget.contains(range.commonAncestorContainer)) return;
  event.preventDefault();
  event.clipboardData.setData('text/plain', range.toString());
}

function inBlocks(text: string): ReactNode[] {
  const blocks: ReactNode[] = [];
  let start = 0;
  while (start < text.length) {
    const { end, lines, longest } = nextBlock(text, start);
    const content = text.slice(start, end);
    blocks.push(
      <span key={start} className={styles.block} style={{ containIntrinsicSize: `auto ${longest}ch ${lines}lh` }}>
        {longest > PIECE_UNITS ? inPieces(content) : content}
      </span>,
    );
    start = end;
  }
  return blocks;
}

/** A long line is a block of its own. */
function nextBlock(text: string, start: number) {
  const block = { end: start, lines: 0, longest: 0 };
  while (block.end < text.length && block.lines < BLOCK_LINES && block.end - start < BLOCK_UNITS) {
    const length = (text.indexOf('\n', block.end) + 1 || text.length) - block.end;
    if (block.lines > 0 && Math.max(length, block.longest) > PIECE_UNITS) break;
    block.end += length;
    block.lines++;
    block.longest = Math.max(block.longest, length);
  }
  return block;
}

/** The end of the line stays outside the pieces, so that its line break does. */
function inPieces(line: string): ReactNode[] {
  const pieces: ReactNode[] = [];
  let rest = line;
  while (rest.length > PIECE_UNITS) {
    const piece = cutText(rest, PIECE_UNITS);
    pieces.push(
      <span key={rest.length} className={styles.piece} style={{ containIntrinsicSize: `auto ${piece.length}ch 1lh` }}>
        {piece}
      </span>,
    );
    rest = rest.slice(piece.length);
  }
  return [...pieces, rest];
}
