import { keepEnd } from '../capture';

/** A progress bar may never end its line. Of a longer line the end is kept, where the latest news stands. */
const LINE_CAP = 100_000;
/** Cutting copies the text, so it is not done at every read. */
const PENDING_CAP = 10 * LINE_CAP;

/** Turns the chunks of one stream into lines without their endings. */
export function lineSplitter(onLines: (lines: string[]) => void) {
  let pending = '';
  return {
    push(chunk: string): void {
      const lines = chunk.split('\n');
      lines[0] = pending + lines[0];
      pending = lines.pop() ?? '';
      if (pending.length > PENDING_CAP) pending = keepEnd(pending, LINE_CAP);
      if (lines.length === 0) return;
      onLines(lines.map((line) => keepEnd(line.endsWith('\r') ? line.slice(0, -1) : line, LINE_CAP)));
    },
    /** The stream has ended. */
    flush(): void {
      if (pending) onLines([keepEnd(pending, LINE_CAP)]);
      pending = '';
    },
  };
}
