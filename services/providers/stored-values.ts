// Lenient readers for values that come from the settings file, the interface or a provider.

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Empty for anything that is not a text. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** The texts of a list, trimmed, without blanks and repeats, in the order first seen. */
export function idList(value: unknown): string[] {
  return [...new Set(listOf(value).map(trimmedText))].filter((id) => id !== '');
}
