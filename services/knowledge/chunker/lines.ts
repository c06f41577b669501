import type { RagPassage } from '#bridge';

export function findLineFeeds(text: string): number[] {
  const offsets: number[] = [];
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) offsets.push(at);
  return offsets;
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
