// A browser takes seconds to wrap one text of some megabytes. Cut into blocks, only the part in view is laid out, and
// the whole text is still there: the dangerous part of a tool call may stand at its very end.

import { type ComponentProps, type KeyboardEvent, useMemo } from 'react';
import { cutText, isRecord } from '#bridge';
import { classes } from '../styling';
import styles from './pre.module.css';

const BLOCK_UNITS = 12_000;
/** These hide text or turn it around, so that a command would read as another. */
const INVISIBLE = /(?![\n\t])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu;

interface PreProps extends ComponentProps<'pre'> {
  /** 260 pixels unless given. Beyond it the text scrolls. */
  maxHeight?: number | string;
}

/** Wrapped text in a fixed-width font, of any length: tool arguments, output, reasoning. */
export function Pre({ maxHeight, className, style, children, ...rest }: PreProps) {
  const content = useMemo(() => (typeof children === 'string' ? inBlocks(children) : children), [children]);
  return (
    <pre
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
      tabIndex={0}
      onKeyDown={jumpToEnd}
      className={classes(styles.pre, className)}
      style={{ maxHeight, ...style }}
      {...rest}
    >
      {content}
    </pre>
  );
}

/** The browser would glide there, and stop short when the blocks on its way turn out taller than it reckoned. */
function jumpToEnd(event: KeyboardEvent<HTMLPreElement>): void {
  if (event.key !== 'End' || event.shiftKey) return;
  event.preventDefault();
  event.currentTarget.scrollTop = event.currentTarget.scrollHeight;
}

/** The arguments of a tool call, whole: as indented JSON, or a patch line by line. */
export function ToolArguments({ args, ...rest }: Omit<PreProps, 'children'> & { args: unknown }) {
  const text = useMemo(() => showInvisible(lonePatch(args) ?? JSON.stringify(args, null, 2)), [args]);
  return (
    <Pre maxHeight={200} {...rest}>
      {text}
    </Pre>
  );
}

/** Nobody can judge a patch whose line breaks are escaped. */
function lonePatch(args: unknown): string | undefined {
  return isRecord(args) && Object.keys(args).length === 1 && typeof args.patch === 'string' ? args.patch : undefined;
}

/** Writes the characters that cannot be seen as escapes, such as "\u202e". Tabs and line breaks stay. */
export function showInvisible(text: string): string {
  return text.replace(INVISIBLE, escaped);
}

function escaped(character: string): string {
  return character.replace(/./gs, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

function inBlocks(text: string) {
  const blocks = [];
  for (let start = 0; start < text.length; ) {
    const block = firstBlock(text.slice(start));
    blocks.push(
      <span key={start} className={styles.block}>
        {block}
      </span>,
    );
    start += block.length;
  }
  return blocks;
}

/** A block ends with a line where it can, or else with a word, so that the cut hardly shows. */
function firstBlock(text: string): string {
  if (text.length <= BLOCK_UNITS) return text;
  const most = cutText(text, BLOCK_UNITS);
  return most.slice(0, most.lastIndexOf('\n') + 1 || most.lastIndexOf(' ') + 1) || most;
}
