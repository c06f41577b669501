// What the pickers list for a query, best first. Equal scores keep their order.

import type { SlashCommand } from '#bridge';

/**
 * `best` drops items with this score before it sorts, as subtracting two infinities would give
 * NaN.
 */
const NO_MATCH = Number.NEGATIVE_INFINITY;
const MAX_FILES = 8;

export function rankCommands(commands: SlashCommand[], query: string): SlashCommand[] {
  const listed = commands.filter(({ hidden }) => !hidden);
  const wanted = query.toLowerCase();
  return best(listed, ({ name, description }) => {
    const lower = name.toLowerCase();
    const byName = lower === wanted ? 100 : lower.startsWith(wanted) ? 50 : lower.includes(wanted) ? 10 : 0;
    // A sum of 0 means that neither name nor description matched. A match in the description alone
    // gives 1, enough to be listed after all matches by name.
    return byName + (description.toLowerCase().includes(wanted) ? 1 : 0) || NO_MATCH;
  });
}

export function rankFiles(query: string, files: string[]): string[] {
  // Without a query the shortest paths come first.
  return best(files, (path) => (query ? scoreFile(query, path) : -path.length)).slice(0, MAX_FILES);
}

export function scoreFile(query: string, candidate: string): number {
  const [wanted, path] = [query.toLowerCase(), candidate.toLowerCase()];
  if (!isSubsequence(wanted, path)) return NO_MATCH;
  // For a query such as `.ts`, files that end in it outrank even an exact name, which gives 400.
  const byExtension = /^\.[^/\\]+$/.test(wanted) && path.endsWith(wanted) ? 500 : 0;
  // Shorter paths win among equals. The deduction stops at 50, reached at 200 characters.
  return 100 + byExtension + scoreName(wanted, path) - Math.min(50, path.length / 4);
}

function scoreName(wanted: string, path: string): number {
  const name = baseName(path);
  if (name === wanted) return 400;
  if (name.startsWith(wanted)) return 200;
  if (name.includes(wanted)) return 80;
  return path.includes(wanted) ? 20 : 0;
}

export function baseName(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
}

/**
 * The letters must occur in order but not side by side: `atx` is found in `app.txt`.
 */
function isSubsequence(letters: string, text: string): boolean {
  let found = 0;
  for (const letter of text) if (letter === letters[found]) found++;
  return found === letters.length;
}

function best<Item>(items: Item[], scoreOf: (item: Item) => number): Item[] {
  return items
    .map((item) => ({ item, score: scoreOf(item) }))
    .filter(({ score }) => score !== NO_MATCH)
    .sort((a, b) => b.score - a.score)
    .map(({ item }) => item);
}
