const MOST_MATCHES = 50;
const NAME_BEGINS_BONUS = 50;
const NAME_CONTAINS_BONUS = 20;
const PENALTY_PER_EXTRA_CHARACTER = 0.1;

const normalized = (text: string) => text.replaceAll('\\', '/').toLowerCase();

/** Higher is better. Minus infinity when the query's characters do not all appear in the path, in their order. */
export function score(query: string, candidate: string): number {
  const wanted = normalized(query.trim());
  const path = normalized(candidate);
  let gaps = 0;
  let last = -1;
  for (const character of wanted.split('')) {
    const found = path.indexOf(character, last + 1);
    if (found < 0) return -Infinity;
    if (last >= 0) gaps += found - last - 1;
    last = found;
  }
  const name = candidate.slice(candidate.lastIndexOf(candidate.includes('\\') ? '\\' : '/') + 1).toLowerCase();
  const bonus = name.startsWith(wanted) ? NAME_BEGINS_BONUS : name.includes(wanted) ? NAME_CONTAINS_BONUS : 0;
  return bonus - gaps - PENALTY_PER_EXTRA_CHARACTER * (path.length - wanted.length);
}

/** The best first. Equal scores, and a blank query, keep the order of the list. */
export function rankWorkspaceFiles(query: string, files: readonly string[]): string[] {
  if (!query.trim()) return files.slice(0, MOST_MATCHES);
  return files
    .map((path) => ({ path, points: score(query, path) }))
    .filter(({ points }) => points > -Infinity)
    .sort((a, b) => b.points - a.points)
    .slice(0, MOST_MATCHES)
    .map(({ path }) => path);
}
