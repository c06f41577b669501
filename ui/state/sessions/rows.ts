// Ordering and grouping the rows of the task list.

import { shallow } from 'zustand/shallow';
import type { Conversation } from '#bridge';

/** One row for each task of `rows`, at its first place and with the newest content that either list has of it. */
export function reconcileTaskRows(rows: Conversation[], updates: Conversation[] = []): Conversation[] {
  const newest = new Map<string, Conversation>();
  const takeIfNewer = (copy: Conversation) => {
    const known = newest.get(copy.id);
    if (known && copy.updatedAt > known.updatedAt) newest.set(copy.id, copy);
  };
  for (const row of rows) {
    if (newest.has(row.id)) takeIfNewer(row);
    else newest.set(row.id, row);
  }
  updates.forEach(takeIfNewer);
  return [...newest.values()];
}

/** The new rows, but as the former objects where nothing has changed, so that those are not drawn again. */
export function reuseUnchangedRows(rows: Conversation[], former: Conversation[]): Conversation[] {
  const known = new Map(former.map((row) => [row.id, row]));
  return rows.map((row) => {
    const twin = known.get(row.id);
    return twin && shallow(twin, row) ? twin : row;
  });
}

/** The rows by project (null for none), each group at the place of its first row. */
export function partitionTaskRows(rows: Conversation[]): Map<string | null, Conversation[]> {
  const groups = new Map<string | null, Conversation[]>();
  for (const row of reconcileTaskRows(rows)) {
    const group = groups.get(row.projectId);
    if (group) group.push(row);
    else groups.set(row.projectId, [row]);
  }
  return groups;
}

/** The rows that the order names come first; the others follow as they were. */
export function applyPinnedOrder(rows: Conversation[], order: string[]): Conversation[] {
  const places = new Map(order.map((id, place) => [id, place]));
  const placeOf = (row: Conversation) => places.get(row.id) ?? order.length;
  return rows.toSorted((a, b) => placeOf(a) - placeOf(b));
}

/** The visible pins take one another's places. Pins that a filter hides keep theirs. */
export function mergePinOrder(stored: string[], visible: string[]): string[] {
  const waiting = [...visible];
  const merged = stored.map((id) => (visible.includes(id) ? (waiting.shift() ?? id) : id));
  return [...new Set([...merged, ...waiting])];
}
