import type { GitFileStatus } from '#bridge';
import type { Tone } from '#ui/kit';

export interface Hunk {
  /** The line that begins with "@@". */
  header: string;
  lines: string[];
}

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

/** What stands before the first hunk is dropped. */
export function parseHunks(diff: string): Hunk[] {
  const hunks: Hunk[] = [];
  for (const line of diff.split('\n')) {
    if (line.startsWith('@@')) hunks.push({ header: line, lines: [] });
    else hunks.at(-1)?.lines.push(line);
  }
  return hunks;
}

/** A markdown code block that nothing in the diff can end. */
export function fencedDiff(diff: string): string {
  const longestRun = (diff.match(/`+/g) ?? []).reduce((longest, run) => Math.max(longest, run.length), 2);
  const fence = '`'.repeat(longestRun + 1);
  return `${fence}diff\n${diff}\n${fence}`;
}
