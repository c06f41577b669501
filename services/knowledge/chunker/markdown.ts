import { type Section, splitAfter } from './split';

/** One to six marks, a blank, and anything but the end of the line. */
const HEADING_MARKS = /^#{1,6}(?=[ \t](?!\r?\n|$))/;

/** Each section begins with its heading; text before the first heading is a section without a path. */
export function* splitOnMarkdownHeadings(text: string): Generator<Section> {
  let section: Omit<Section, 'text'> = { startOffset: 0 };
  let trail: string[] = [];
  let fenced = false;
  let offset = 0;
  for (const line of splitAfter(text, '\n')) {
    if (line.startsWith('```')) fenced = !fenced;
    const level = fenced ? undefined : HEADING_MARKS.exec(line)?.[0].length;
    if (level) {
      yield { ...section, text: text.slice(section.startOffset, offset) };
      const parents = Array.from({ length: level - 1 }, (_, depth) => trail[depth] ?? '');
      trail = [...parents, line.slice(level).trim()];
      // Concatenation shares the titles, where `join` would copy a huge one for every heading below it.
      section = { startOffset: offset, headingPath: trail.reduce((path, title) => `${path} > ${title}`) };
    }
    offset += line.length;
  }
  yield { ...section, text: text.slice(section.startOffset) };
}
