const SLUG_MAX = 60;

export function memorySlug(text: string): string {
  const slug = text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_/, '');
  return shorten(slug, SLUG_MAX) || 'untitled';
}

/** True for a name in another script, or a very long one: names that differ may then share their slug. */
export function slugLosesLetters(name: string): boolean {
  return name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '') !== memorySlug(name).replaceAll('_', '');
}

/** The slug itself, or with "_2", "_3" and so on. It makes room for the number, so the result is a slug too. */
export function firstFreeName(slug: string, isTaken: (name: string) => boolean): string {
  let name = slug;
  for (let number = 2; isTaken(name); number++) {
    const suffix = `_${number}`;
    name = shorten(slug, SLUG_MAX - suffix.length) + suffix;
  }
  return name;
}

export function firstLine(text: string): string {
  return (text.split('\n', 1)[0] ?? '').trim();
}

function shorten(slug: string, length: number): string {
  return slug.slice(0, length).replace(/_$/, '');
}
