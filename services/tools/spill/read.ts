/*
 * Lets the model page through a spilled tool result by its reference. The reference is checked
 * before a path is built from it, then the range is made whole and the file's size picks the way
 * to read: small files are decoded whole and cut by characters, large ones are read in part by
 * bytes. A bad reference or a missing file is answered as JSON with an error.
 */
import { closeSync, openSync, readFileSync, readSync, statSync } from 'node:fs';
import { cutText, nativeTool } from '#services/base';
import { objectSchema } from '../native/schema';
import { isSpillRef, spillPath } from './spill';

const PAGE_CHARS = 8192;
/** A larger file is never loaded whole, so its offsets count bytes. */
const IN_MEMORY_MAX_BYTES = 4 * 1024 * 1024;

export const readToolResultTool = nativeTool<{ ref: string; start?: number; end?: number }>(
  {
    name: 'read_tool_result',
    title: 'Read elided tool result',
    description:
      'Read a character range of a large tool result that was elided from context. A result that is too big is ' +
      'replaced by a head and tail preview plus an elision marker naming read_tool_result with a ref. Pass that ' +
      'ref to page through the full text; leave out start and end to read from the beginning.',
    inputSchema: objectSchema(
      {
        ref: { type: 'string', description: 'The ref from the elision marker.' },
        start: { type: 'number', description: 'Start character offset. Default 0.' },
        end: { type: 'number', description: `End character offset. Default start + ${PAGE_CHARS}.` },
      },
      ['ref'],
    ),
    risks: ['read'],
    requiresApproval: false,
    parallelizable: true,
  },
  ({ ref, start, end }) => readSpilledResult(ref, start, end),
);

/** A range of a spilled result, or the reason why there is none, as JSON text. */
export function readSpilledResult(ref: string, start = 0, end?: number): string {
  if (!isSpillRef(ref)) return JSON.stringify({ error: 'invalid ref' });
  const path = spillPath(ref);
  const size = statSync(path, { throwIfNoEntry: false })?.size;
  if (size === undefined) return JSON.stringify({ error: 'tool result not found (it may have expired)', ref });

  // A range of -4 to 2.9 becomes 0 to 2.
  const from = Math.max(0, Math.trunc(start));
  const to = Math.trunc(end ?? from + PAGE_CHARS);
  const range = size > IN_MEMORY_MAX_BYTES ? approximateRange(path, size, from, to) : exactRange(path, from, to);
  return JSON.stringify({ ref, start: from, ...range });
}

function exactRange(path: string, start: number, end: number) {
  const text = readFileSync(path, 'utf8');
  // Without the comparison, a negative end would make `slice` count from the back: 5 to -1 would
  // give nearly the whole text.
  const content = end > start ? text.slice(start, end) : '';
  return { end: Math.min(text.length, end), totalChars: text.length, content };
}

function approximateRange(path: string, size: number, start: number, end: number) {
  const chars = Math.max(0, end - start);
  const offset = Math.min(size, start);
  // Four bytes cover any character, and eight spare ones make up for halves lost at the ends. For
  // 1 to 4 in a text of three-byte characters, 44 bytes are read from byte 1, the two stray bytes
  // in front are dropped, and three of the 14 whole characters are kept.
  const bytes = readBytes(path, offset, Math.min(size - offset, (chars + 8) * 4));
  // The characters that the two ends cut in half decode as U+FFFD.
  const content = cutText(bytes.toString().replace(/^\uFFFD+|(?<!\uFFFD)\uFFFD+$/g, ''), chars);
  const note = 'large spill file — offsets are approximate byte positions';
  return { end: start + content.length, totalCharsApprox: size, note, content };
}

function readBytes(path: string, offset: number, length: number): Buffer {
  const bytes = Buffer.alloc(length);
  const file = openSync(path, 'r');
  try {
    // Only the bytes really read are returned, or the zeros left in the buffer would decode as
    // characters.
    return bytes.subarray(0, readSync(file, bytes, 0, length, offset));
  } finally {
    closeSync(file);
  }
}
