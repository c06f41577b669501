import { cutText } from '#services/base';
import { type Section, splitAfter } from './split';

/** One to six marks, a blank, and anything but the end of the line. */
const HEADING_MARKS = /^#{1,6}(?=[ \t](?!\r?\n|$))/;
/** A title is stored and indexed with every chunk below it, so a huge one would fill the disk. */
const MAX_TITLE_CHARS = 300;
const LINES_PER_STEP = 1000;

/**
 * Each section begins with its heading; text before the first heading is a section without a path.
 * Within a long section it yields nothing now and then, so that the caller can pause.
 */
export function* splitOnMarkdownHeadings(text: string): Generator<Section | undefined> {
  let section: Omit<Section, 'text'> = { startOffset: 0 };
  let trail: string[] = [];
  let fenced = false;
  let offset = 0;
  let lines = 0;
  for (const line of splitAfter(text, '\n')) {
    if (++lines % LINES_PER_STEP === 0) yield;
    if (line.startsWith('```')) fenced = !fenced;
    const level = fenced ? undefined : HEADING_MARKS.exec(line)?.[0].length;
    if (level) {
      yield { ...section, text: text.slice(section.startOffset, offset) };
      const parents = Array.from({ length: level - 1 }, (_, depth) => trail[depth] ?? '');
      trail = [...parents, cutText(line.slice(level).trim(), MAX_TITLE_CHARS)];
      section = { startOffset: offset, headingPath: trail.join(' > ') };
    }
    offset += line.length;
  }
  yield { ...section, text: text.slice(section.startOffset) };
}
