/**
 * Answers a function that finds the line of an offset. It counts on from its last call, so it is quick for offsets
 * that lie close together. A line feed belongs to the line it ends.
 */
export function lineFinder(text: string): (offset: number) => number {
  let at = 0;
  let line = 1;
  return (offset) => {
    while (at < offset) if (text[at++] === '\n') line++;
    while (at > offset) if (text[--at] === '\n') line--;
    return line;
  };
}
