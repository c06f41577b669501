// The names under which memories are stored and listed. The interface needs them to foresee which memory a write would
// replace.

import type { MemoryFile } from './records/memory';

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

/** The slug with `ending`, or with "_2", "_3" and so on behind that. It makes room for both, so the result is a slug. */
export function firstFreeName(slug: string, isTaken: (name: string) => boolean, ending = ''): string {
  for (let number = 1; ; number++) {
    const suffix = number === 1 ? ending : `${ending}_${number}`;
    const name = shorten(slug, SLUG_MAX - suffix.length) + suffix;
    if (!isTaken(name)) return name;
  }
}

function shorten(slug: string, length: number): string {
  return slug.slice(0, length).replace(/_$/, '');
}

/** What a list shows for the memory. */
export function memoryTitle({ description, name }: MemoryFile): string {
  return description || name;
}

/** The order of every list of memories. */
export function byTypeAndTitle(a: MemoryFile, b: MemoryFile): number {
  return a.type.localeCompare(b.type) || memoryTitle(a).toLowerCase().localeCompare(memoryTitle(b).toLowerCase());
}
