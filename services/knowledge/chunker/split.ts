import type { RagCollection, RagPassage } from '#bridge';
import { cutText } from '#services/base';

export type ChunkOptions = Pick<RagCollection, 'chunkSize' | 'chunkOverlap'>;
export type Section = Pick<RagPassage, 'text' | 'startOffset' | 'headingPath'>;

/** Paragraphs, lines, sentences, words. What is still too long after these is cut anywhere. */
const DEFAULT_SEPARATORS = ['\n\n', '\n', '. ', ' '];

/** Packs a section's pieces into windows that overlap by whole pieces. The chunk size must hold a surrogate pair. */
export function splitRecursively(section: Section, { chunkSize, chunkOverlap }: ChunkOptions): RagPassage[] {
  const cuts = [0];
  const cutAt = (index: number) => cuts[index] ?? Number.POSITIVE_INFINITY;
  for (const piece of cutIntoPieces(section.text, chunkSize, DEFAULT_SEPARATORS)) {
    cuts.push(cutAt(cuts.length - 1) + piece.length);
  }

  // A window reaches from one cut to another. Both only move forward, however large the overlap is.
  const windows: RagPassage[] = [];
  const last = cuts.length - 1;
  let from = 0;
  let to = 0;
  while (to < last) {
    const start = cutAt(from);
    while (to < last && cutAt(to + 1) - start <= chunkSize) to++;
    const end = cutAt(to);
    windows.push({
      ...section,
      text: section.text.slice(start, end),
      startOffset: section.startOffset + start,
      endOffset: section.startOffset + end,
    });
    from++;
    while (from < to && end - cutAt(from + 1) >= chunkOverlap) from++;
  }
  return windows;
}

/** Together the pieces are exactly the text: a separator stays with the piece before it. */
function* cutIntoPieces(text: string, chunkSize: number, separators: string[]): Generator<string> {
  if (text.length <= chunkSize) return yield text;
  const [separator, ...finer] = separators;
  if (!separator) return yield* cutAnywhere(text, chunkSize);
  for (const part of splitAfter(text, separator)) yield* cutIntoPieces(part, chunkSize, finer);
}

function* cutAnywhere(text: string, chunkSize: number): Generator<string> {
  for (let start = 0; start < text.length; ) {
    const piece = cutText(text.slice(start, start + chunkSize + 1), chunkSize);
    yield piece;
    start += piece.length;
  }
}

export function* splitAfter(text: string, separator: string): Generator<string> {
  for (let start = 0; start < text.length; ) {
    const found = text.indexOf(separator, start);
    const end = found < 0 ? text.length : found + separator.length;
    yield text.slice(start, end);
    start = end;
  }
}
