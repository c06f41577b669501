/** The distinct words of at least this length, in lower case. */
export function wordSet(text: string, minLength: number): Set<string> {
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  return new Set(words.filter((word) => word.length >= minLength));
}

export function countShared<Member>(a: Set<Member>, b: Set<Member>): number {
  let shared = 0;
  for (const member of a) if (b.has(member)) shared++;
  return shared;
}
