export function matchesFilter(filter: string, ...texts: string[]): boolean {
  const query = filter.trim().toLowerCase();
  return texts.some((text) => text.toLowerCase().includes(query));
}

/** The groups are sorted by category. Within each, the items keep their order. */
export function byCategory<Item>(items: readonly Item[], categoryOf: (item: Item) => string): [string, Item[]][] {
  return [...new Set(items.map(categoryOf))]
    .sort((a, b) => a.localeCompare(b))
    .map((category) => [category, items.filter((item) => categoryOf(item) === category)]);
}
