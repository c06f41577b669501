/** The first `maxUnits` UTF-16 code units, or one fewer where the cut would leave half a surrogate pair. */
export function cutText(text: string, maxUnits: number): string {
  if (text.length <= maxUnits) return text;
  const splitsPair = (text.codePointAt(maxUnits - 1) ?? 0) > 0xffff;
  return text.slice(0, splitsPair ? maxUnits - 1 : maxUnits);
}
