import { cutText, type Fields } from '#bridge';

const PREVIEW_MAX = 80;
const PREVIEW_CUT = 77;

/** The first argument as "key=value", and whether that says all there is to know about the arguments. */
export function shortArgPreview(args: Fields): { text: string; isWhole: boolean } {
  const [first, ...others] = Object.entries(args);
  if (!first) return { text: '', isWhole: true };
  const [key, value] = first;
  const text = `${key}=${typeof value === 'string' ? value : JSON.stringify(value)}`;
  if (text.length > PREVIEW_MAX) return { text: `${cutText(text, PREVIEW_CUT)}…`, isWhole: false };
  // On one line, a second command would look like the arguments of the first.
  return { text, isWhole: others.length === 0 && !/[\n\r]/.test(text) };
}
