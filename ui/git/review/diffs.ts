import type { GitFileStatus } from '#bridge';
import type { Tone } from '#ui/kit';

interface StatusLabel {
  letter: string;
  tone: Tone;
}

/** The first that either of git's two letters matches. */
const LABELS: StatusLabel[] = [
  { letter: 'M', tone: 'warning' },
  { letter: 'A', tone: 'success' },
  { letter: 'D', tone: 'error' },
  { letter: 'R', tone: 'info' },
];

export function statusLabel({ indexStatus, workStatus }: GitFileStatus): StatusLabel {
  if (indexStatus === '?' && workStatus === '?') return { letter: 'U', tone: 'accent' };
  return LABELS.find(({ letter }) => letter === indexStatus || letter === workStatus) ?? { letter: '?', tone: 'muted' };
}

/**
 * Where each line of a diff begins, from its first hunk on if it has one, and how long the longest is. The lines are
 * not cut out: 200,000 small texts would stop the page for a noticeable time.
 */
export function indexLines(diff: string): { starts: number[]; longest: number; hasHunks: boolean } {
  const first = diff.startsWith('@@') ? 0 : diff.indexOf('\n@@') + 1;
  const starts: number[] = [];
  let longest = 0;
  for (let start = first; start <= diff.length; ) {
    const end = endOf(diff, '\n', start);
    starts.push(start);
    longest = Math.max(longest, end - start);
    start = end + 1;
  }
  return { starts, longest, hasHunks: diff.startsWith('@@', first) };
}

export const lineAt = (diff: string, start: number) => diff.slice(start, endOf(diff, '\n', start));

/** The hunk whose header begins at `start`, with that header. */
export const hunkAt = (diff: string, start: number) => diff.slice(start, endOf(diff, '\n@@', start));

function endOf(text: string, mark: string, from: number): number {
  const found = text.indexOf(mark, from);
  return found < 0 ? text.length : found;
}

/** A markdown code block that nothing in the diff can end. */
export function fencedDiff(diff: string): string {
  const longestRun = (diff.match(/`+/g) ?? []).reduce((longest, run) => Math.max(longest, run.length), 2);
  const fence = '`'.repeat(longestRun + 1);
  return `${fence}diff\n${diff}\n${fence}`;
}
