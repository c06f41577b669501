// Orders goals by the effort of finding their files, counted in files to look through. A goal is cheaper right after
// one in the same directory.

import { buildLocationBelief } from '../world-model/beliefs';
import { buildFileIndex, type FileIndexEntry } from '../world-model/file-index';
import type { TaskWorkspace } from '../world-model/paths';

/**
 * A target that names an indexed file by its exact path costs one file, the file itself.
 */
const LOCATED_COST = 1;
/**
 * The share of the effort saved when the goal just before covers all scopes of the next one.
 */
const VISITED_SCOPE_DISCOUNT = 0.3;
/** Six items have 720 orders. More are ordered greedily. */
const MAX_EXACT_N = 6;
/**
 * Sums of the same fractions in a different order can differ in their last bits, and such a gap
 * must not decide between two orders.
 */
const TOLERANCE = 1e-9;

interface SubtaskCost {
  effort: number;
  /** The directories that the work is expected in. */
  scopes: string[];
}

export function orderSubtasks<Item extends { targets: string[] }>(items: Item[], task: TaskWorkspace): Item[] {
  if (items.length <= 1) return items;
  const { entries } = buildFileIndex(task);
  const costs = items.map((item) => ({ item, ...subtaskCost(item.targets, entries, task) }));
  return (items.length <= MAX_EXACT_N ? cheapestOrder(costs) : greedyOrder(costs)).map(({ item }) => item);
}

function subtaskCost(targets: string[], files: FileIndexEntry[], task: TaskWorkspace): SubtaskCost {
  // With no target to go by, a quarter of the files stands for the search: 40 files give 10.
  // Without scopes the goal gets no discount and gives none.
  if (targets.length === 0) return { effort: Math.max(1, files.length / 4), scopes: [] };
  const costs = targets.map((target) => targetEffort(target, files, task));
  return {
    effort: sum(costs.map(({ effort }) => effort)),
    scopes: [...new Set(costs.flatMap(({ scopes }) => scopes))],
  };
}

function targetEffort(target: string, files: FileIndexEntry[], task: TaskWorkspace): SubtaskCost {
  const wanted = target.replaceAll('\\', '/');
  if (files.some(({ rel }) => rel === wanted)) return { effort: LOCATED_COST, scopes: [dirOf(wanted)] };
  const { candidates } = buildLocationBelief(task, target);
  // A named target that matches nothing costs more than no target at all: 40 files give 20 here,
  // against 10 above.
  if (candidates.length === 0) return { effort: Math.max(1, files.length / 2), scopes: [] };
  // Counts the files directly in the directory. For "src/", the file "src/lib/a.c" with base "a.c"
  // has 8 characters before its base instead of 4, so it is left out.
  const sizeOf = (dir: string) =>
    files.filter(({ rel, base }) => rel.length - base.length === dir.length && rel.startsWith(dir)).length;
  // The directory sizes are averaged by weight: 0.75 on a directory of 4 files and 0.25 on one of
  // 8 give 5.
  return {
    effort: sum(candidates.map(({ path, weight }) => weight * sizeOf(dirOf(path)))),
    scopes: candidates.slice(0, 2).map(({ path }) => dirOf(path)),
  };
}

/**
 * Compares with the immediate predecessor, not with all earlier goals. An effort of 10 with one of
 * two scopes shared costs 10 * (1 - 0.3 / 2) = 8.5, and with both shared 7.
 */
function transitionCost(previous: SubtaskCost | undefined, { effort, scopes }: SubtaskCost): number {
  const shared = scopes.filter((scope) => previous?.scopes.includes(scope)).length;
  return shared === 0 ? effort : effort * (1 - (VISITED_SCOPE_DISCOUNT * shared) / scopes.length);
}

/** Among orders of equal cost the one with the easiest start wins, and then the earliest. */
function cheapestOrder<Cost extends SubtaskCost>(costs: Cost[]): Cost[] {
  const priced = permutations(costs).map((order) => ({
    order,
    total: sum(order.map((cost, index) => transitionCost(order[index - 1], cost))),
    start: order[0]?.effort ?? 0,
  }));
  // The first permutation is the input order, and a full tie keeps the current best. So goals that
  // cost the same stay as they came.
  return priced.reduce((best, other) => {
    const saving = best.total - other.total;
    return saving > TOLERANCE || (saving >= -TOLERANCE && other.start < best.start) ? other : best;
  }).order;
}

function greedyOrder<Cost extends SubtaskCost>(costs: Cost[]): Cost[] {
  // The copy lets splice empty the list without touching the caller's. Sorting also settles ties
  // below: indexOf takes the first minimum, which is the goal with the lower undiscounted effort.
  const remaining = costs.toSorted((a, b) => a.effort - b.effort);
  const order: Cost[] = [];
  while (remaining.length > 0) {
    // Priced anew for each pick, because the discount depends on the goal placed last.
    const steps = remaining.map((cost) => transitionCost(order.at(-1), cost));
    order.push(...remaining.splice(steps.indexOf(Math.min(...steps)), 1));
  }
  return order;
}

function permutations<Item>(items: Item[]): Item[][] {
  if (items.length <= 1) return [items];
  // Leaves out by index and not by value, so two equal items both stay in each order.
  return items.flatMap((item, index) => permutations(items.toSpliced(index, 1)).map((rest) => [item, ...rest]));
}

/** With its final "/", and empty for the root. */
function dirOf(rel: string): string {
  // Without a slash, lastIndexOf gives -1 and the slice is empty; "src/a.ts" gives "src/".
  return rel.slice(0, rel.lastIndexOf('/') + 1);
}

function sum(values: number[]): number {
  return values.reduce((total, value) => total + value, 0);
}
