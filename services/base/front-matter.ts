// Markdown files that begin with a block of YAML between two lines of three dashes. They are written by models and
// by strangers, so the block is only ever read as YAML, whatever its first line asks for, and the body never is.

import { parse, stringify } from 'yaml';
import type { Fields } from '#bridge';
import { isRecord } from './values';

const BLOCK = /^\uFEFF?---[ \t]*\r?\n((?:[^\n]*\n)*?)---[ \t]*(?:\r?\n|$)/;

/** The body is trimmed. A text that does not begin with a mapping is all body; a block of bad YAML throws. */
export function parseFrontMatter(text: string): { data: Fields; body: string } {
  const block = BLOCK.exec(text);
  const data: unknown = block && (parse(block[1] ?? '', { logLevel: 'error' }) ?? {});
  if (!block || !isRecord(data)) return { data: {}, body: text.trim() };
  return { data, body: text.slice(block[0].length).trim() };
}

/** Keys whose value is undefined are left out. The body is trimmed and ends with one line break. */
export function serializeFrontMatter(data: Fields, body: string): string {
  // Spread over several lines, a quoted text with a line of blanks in it does not read back as it was.
  return `---\n${stringify(data, { lineWidth: 0, doubleQuotedAsJSON: true })}---\n${body.trim()}\n`;
}
