/** The list without the item when it holds it, else with the item at its end. */
export function toggled<Item>(list: readonly Item[], item: Item): Item[] {
  return list.includes(item) ? list.filter((other) => other !== item) : [...list, item];
}

/**
 * Computes once for each list. React renders until a selector answers the same thing twice, so a selector must not
 * build a new object every time. Lists in a store are replaced and never changed, so no answer goes stale.
 */
export function derived<Item, Result>(compute: (list: Item[]) => Result): (list: Item[]) => Result {
  const results = new WeakMap<Item[], Result>();
  return (list) => {
    const result = results.get(list) ?? compute(list);
    results.set(list, result);
    return result;
  };
}
