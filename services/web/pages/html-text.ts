// The visible text of a page. The page may be hostile, so the time must stay linear: a pattern that looks for the
// end of a tag or an element would search to the end of the page again from every beginning that has none.

import { cutText } from '#services/base';

const HTML_ENTITY_MAP: Record<string, string> = {
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#39;': "'",
  '&apos;': "'",
  '&nbsp;': ' ',
};
const NAMED_ENTITY = new RegExp(Object.keys(HTML_ENTITY_MAP).join('|'), 'g');
const HEADING_TITLE_CHARS = 200;

export function stripHtmlToText(html: string): string {
  const withLines = withoutHiddenElements(html)
    .replace(/\r\n?/g, '\n')
    .replace(/<\/(?:p|div|h[1-6]|li|tr|br|article|section)\s*>|<br\s*(?:\/\s*)?>/gi, '\n');
  return decodeHtmlEntities(replaceTags(withLines, ' '))
    .replace(/[ \t]+/g, ' ')
    .replaceAll('\n ', '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

export function extractTitle(html: string, fallback: string): string {
  const title = findElement(html, 'title')?.content;
  if (title) return decodeHtmlEntities(title).replace(/\s+/g, ' ').trim();
  const heading = findElement(html, 'h1')?.content;
  return heading ? cutText(stripHtmlToText(heading), HEADING_TITLE_CHARS) : fallback;
}

export function replaceTags(html: string, replacement: string): string {
  // Before the last ">" every tag finds its end, and behind it none does.
  const end = html.lastIndexOf('>') + 1;
  return html.slice(0, end).replace(/<[^>]+>/g, replacement) + html.slice(end);
}

/** The first element of this name at or behind `from`, up to its first closing tag. Undefined when there is none. */
export function findElement(html: string, name: string, from = 0): { content: string; end: number } | undefined {
  const opening = firstMatch(html, `<${name}(?=[\\s/>])`, from);
  const start = opening ? html.indexOf('>', opening.index) + 1 : 0;
  const closing = start > 0 && firstMatch(html, `</${name}\\s*>`, start);
  return closing ? { content: html.slice(start, closing.index), end: closing.index + closing[0].length } : undefined;
}

function firstMatch(html: string, source: string, from: number): RegExpExecArray | null {
  const pattern = new RegExp(source, 'gi');
  pattern.lastIndex = from;
  return pattern.exec(html);
}

function withoutHiddenElements(html: string): string {
  const neverClosed = new Set<string>();
  let kept = '';
  let done = 0;
  for (const { 1: tag = '', index } of html.matchAll(/<(script|style|noscript)(?=[\s/>])/gi)) {
    const name = tag.toLowerCase();
    if (index < done || neverClosed.has(name)) continue;
    const element = findElement(html, name, index);
    if (element) {
      kept += `${html.slice(done, index)} `;
      done = element.end;
    } else neverClosed.add(name);
  }
  return kept + html.slice(done);
}

function decodeHtmlEntities(text: string): string {
  return text
    .replace(NAMED_ENTITY, (entity) => HTML_ENTITY_MAP[entity] ?? entity)
    .replace(/&#(\d+);/g, (_, digits) => characterOf(Number(digits)))
    .replace(/&#x([\da-fA-F]+);/g, (_, digits) => characterOf(Number.parseInt(digits, 16)));
}

/** The character that a numeric reference stands for, and nothing for a number that is none. */
export function characterOf(code: number): string {
  // Half a surrogate pair is no character, and providers refuse a text that holds one.
  if (code >= 0xd800 && code <= 0xdfff) return '\ufffd';
  return code > 0 && code < 0x10ffff ? String.fromCodePoint(code) : '';
}
