/** What to store for a typed number, which is null when the field is empty. Undefined keeps the stored value. */
export type NumberRule<Value = number> = (typed: number | null) => Value | undefined;

/** Rounds, and holds the result between the bounds. An empty field counts as 0. */
export function wholeNumber(min: number, max = Number.POSITIVE_INFINITY): NumberRule {
  return (typed) => Math.min(max, Math.max(min, Math.round(typed ?? 0)));
}
