/** As much as the largest text file may hold. */
const MAX_TEXT_CHARS = 25 * 1024 * 1024;

/** A tiny file can unfold to more text than the back end could take over from this thread. */
export function refuseTooMuchText(characters: number): void {
  if (characters > MAX_TEXT_CHARS) throw new Error(`it holds more than ${MAX_TEXT_CHARS} characters of text`);
}
