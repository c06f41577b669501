// Where a file that was asked for under a wrong name most likely is.

import { fileNameOf } from './commands';
import { buildFileIndex } from './file-index';
import type { TaskWorkspace } from './paths';

const MAX_CANDIDATES = 8;
const QUOTED_CANDIDATES = 3;
/** By the first directory of a path. */
const DIR_PRIORS = new Map(
  Object.entries({
    src: 1,
    electron: 1,
    lib: 0.9,
    app: 0.9,
    packages: 0.8,
    server: 0.8,
    scripts: 0.6,
    test: 0.5,
    tests: 0.5,
    docs: 0.3,
  }),
);
const OTHER_PRIOR = 0.4;

interface LocationBelief {
  name: string;
  /** Best first. The weights add up to 1. */
  candidates: { path: string; weight: number }[];
}

/**
 * Scores each indexed file by name likeness times directory prior, keeps the best eight and scales
 * their weights to a sum of 1. Two exact matches in src and docs score 3 and 0.9, which become
 * about 0.77 and 0.23. Without matches the list is empty and nothing is divided.
 */
export function buildLocationBelief(task: TaskWorkspace, name: string): LocationBelief {
  const wanted = fileNameOf(name).toLowerCase();
  const stem = stemOf(wanted);
  // For "user.ts", the same name scores 3, "user.tsx" 1.5 and "user-list.ts" 0.6. Short stems
  // occur inside many names, so three letters must match a whole stem and fewer count only in an
  // exact name.
  const likeness = (other: string) => {
    if (other === wanted) return 3;
    if (stem.length < 3 || !other.includes(stem)) return 0;
    if (stemOf(other) === stem) return 1.5;
    return stem.length >= 4 ? 0.6 : 0;
  };
  const best = buildFileIndex(task)
    .entries.flatMap(({ rel, base }) => {
      const score = likeness(base.toLowerCase());
      return score > 0 ? { path: rel, weight: score * priorOf(rel) } : [];
    })
    .sort((a, b) => b.weight - a.weight)
    .slice(0, MAX_CANDIDATES);
  const total = best.reduce((sum, { weight }) => sum + weight, 0);
  return { name, candidates: best.map(({ path, weight }) => ({ path, weight: weight / total })) };
}

/** Empty when there is no candidate. */
export function beliefEvidence({ candidates }: LocationBelief): string {
  const paths = candidates.slice(0, QUOTED_CANDIDATES).map(({ path }) => path);
  return paths.length > 0 ? `Closest existing candidates: ${paths.join(', ')}.` : '';
}

/**
 * Removes only the last extension: "a.test.ts" becomes "a.test".
 */
function stemOf(fileName: string): string {
  return fileName.replace(/\.[a-z\d]+$/, '');
}

/**
 * A file at the root has its own name as first segment and normally gets the fallback.
 */
function priorOf(rel: string): number {
  return DIR_PRIORS.get(rel.split('/', 1)[0] ?? '') ?? OTHER_PRIOR;
}
