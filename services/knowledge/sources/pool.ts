/**
 * Works on at most `width` items at a time, and answers the results in the order of the items. Once the signal has
 * fired no further item is begun, and the answer is that much shorter.
 */
export async function runPool<Item, Result>(
  items: Item[],
  work: (item: Item) => Promise<Result>,
  width: number,
  signal: AbortSignal,
): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = items.entries();
  async function workOn(): Promise<void> {
    for (const [index, item] of waiting) {
      if (signal.aborted) return;
      results[index] = await work(item);
    }
  }
  await Promise.all(Array.from({ length: width }, workOn));
  return results;
}
