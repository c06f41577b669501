import { cutText, type Fields } from '#bridge';

const PREVIEW_MAX = 80;
const PREVIEW_CUT = 77;
/** A line break would pass a second command off as arguments of the first. Other such characters hide or reorder text. */
const UNSEEN = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/u;

/** The first argument as "key=value", and whether that says all there is to know about the arguments. */
export function shortArgPreview(args: Fields): { text: string; isWhole: boolean } {
  const [first, ...others] = Object.entries(args);
  if (!first) return { text: '', isWhole: true };
  const [key, value] = first;
  const text = `${key}=${typeof value === 'string' ? value : JSON.stringify(value)}`;
  if (text.length > PREVIEW_MAX) return { text: `${cutText(text, PREVIEW_CUT)}…`, isWhole: false };
  return { text, isWhole: others.length === 0 && !UNSEEN.test(text) };
}
