import type { RagPassage } from '#bridge';

export function findLineFeeds(text: string): number[] {
  return Array.from(text.matchAll(/\n/g), ({ index }) => index);
}

/** A line feed belongs to the line it ends, so a passage that ends with one does not reach into the next line. */
export function computeLineRange(lineFeeds: number[], { startOffset, endOffset }: RagPassage) {
  return { lineStart: lineAt(lineFeeds, startOffset), lineEnd: lineAt(lineFeeds, endOffset - 1) };
}

function lineAt(lineFeeds: number[], offset: number): number {
  let low = 0;
  let high = lineFeeds.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if ((lineFeeds[middle] ?? offset) < offset) low = middle + 1;
    else high = middle;
  }
  return low + 1;
}
