import { keepEnd } from '../capture';

/** A progress bar may never end its line. Of a longer line the end is kept, where the latest news stands. */
const LINE_CAP = 100_000;
/** Cutting copies the text, so it is not done at every read. */
const PENDING_CAP = 10 * LINE_CAP;

/** Turns the chunks of one stream into lines without their endings. */
export function lineSplitter(onLine: (line: string) => void) {
  let pending = '';
  return {
    push(chunk: string): void {
      const pieces = chunk.split('\n');
      const unfinished = pieces.pop() ?? '';
      for (const piece of pieces) {
        const line = pending + piece;
        pending = '';
        onLine(keepEnd(line.endsWith('\r') ? line.slice(0, -1) : line, LINE_CAP));
      }
      pending += unfinished;
      if (pending.length > PENDING_CAP) pending = keepEnd(pending, LINE_CAP);
    },
    /** The stream has ended. */
    flush(): void {
      if (pending) onLine(keepEnd(pending, LINE_CAP));
      pending = '';
    },
  };
}
