import type { RagCollection, RagPassage } from '#bridge';
import { cutText } from '#services/base';

export type ChunkOptions = Pick<RagCollection, 'chunkSize' | 'chunkOverlap'>;
export type Section = Pick<RagPassage, 'text' | 'startOffset' | 'headingPath'>;

/** Paragraphs, lines, sentences, words. What is still too long after these is cut anywhere. */
const DEFAULT_SEPARATORS = ['\n\n', '\n', '. ', ' '];

/** Packs a section's pieces into windows that overlap by whole pieces. The chunk size must hold a surrogate pair. */
export function* splitRecursively(section: Section, { chunkSize, chunkOverlap }: ChunkOptions): Generator<RagPassage> {
  // With more, a window would advance by as little as a word.
  const overlap = Math.min(chunkOverlap, chunkSize / 2);
  /** Where the pieces of the current window begin. */
  const starts: number[] = [];
  let end = 0;
  const startOf = (piece: number) => starts[piece] ?? end;
  const window = () => ({
    ...section,
    text: section.text.slice(startOf(0), end),
    startOffset: section.startOffset + startOf(0),
    endOffset: section.startOffset + end,
  });

  for (const { length } of cutIntoPieces(section.text, chunkSize, DEFAULT_SEPARATORS)) {
    const overflows = () => end + length - startOf(0) > chunkSize;
    if (overflows()) {
      yield window();
      // The next window keeps the fewest pieces that make up the overlap, or fewer when it has no room to go on.
      while (starts.length > 0 && (overflows() || end - startOf(1) >= overlap)) starts.shift();
    }
    starts.push(end);
    end += length;
  }
  if (end > 0) yield window();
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
