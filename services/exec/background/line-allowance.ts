// `yes` prints millions of lines a second. The window takes far fewer events, and the rest would pile up in the
// back end's memory, ahead of every answer. So the window hears only part of a flood; monitors miss no line.

const PERIOD_MS = 1000;
/** For each shell and period: some 3000 short lines. */
const ALLOWANCE_CHARS = 600_000;
/** What an event weighs without its line. */
const EVENT_CHARS = 180;

/** Gives a function that tells whether the window may still be sent this line of this shell. */
export function lineAllowance(): (processId: string, line: { line: string; at: number }) => boolean {
  const spentChars = new Map<string, number>();
  let periodStart = 0;
  return (processId, { line, at }) => {
    // The clock may have been set back.
    if (Math.abs(at - periodStart) >= PERIOD_MS) {
      periodStart = at;
      spentChars.clear();
    }
    const spent = spentChars.get(processId) ?? 0;
    if (spent >= ALLOWANCE_CHARS) return false;
    spentChars.set(processId, spent + EVENT_CHARS + line.length);
    return true;
  };
}
