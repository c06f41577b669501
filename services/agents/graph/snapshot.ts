// One node with what hangs from it. The cost depends on that tree alone, however many other tasks there are.

import { createHash } from 'node:crypto';
import type { TaskGraphNode, TaskSnapshot } from '#bridge';
import { clampInteger, trimmedText } from '#services/base';
import { NODE_KINDS, readChildren, readNode } from './nodes';

const DEFAULT_DESCENDANTS = 100;
const MAX_DESCENDANTS = 200;
const CURSOR_LENGTH = 24;

/** `taskId` is the id of a node, or the bare id of a conversation. */
export function readTaskSnapshot(taskId: string, descendantLimit?: number): TaskSnapshot {
  const id = trimmedText(taskId);
  if (!id) throw new Error('task id is required');
  const kind = NODE_KINDS.find((kind) => id.startsWith(`${kind}:`));
  const node = kind ? readNode(kind, id.slice(kind.length + 1)) : readNode('conversation', id);
  if (!node) throw new Error(`task not found: ${taskId}`);

  const descendants = collectTaskDescendants(
    node,
    clampInteger(descendantLimit, DEFAULT_DESCENDANTS, 0, MAX_DESCENDANTS),
  );
  const states = [node, ...descendants].map(({ id, status, updatedAt }) => `${id}:${status}:${updatedAt}`);
  const cursor = createHash('sha256').update(states.sort().join('|')).digest('base64url').slice(0, CURSOR_LENGTH);
  return { taskId: node.id, cursor, node, descendants, childCount: descendants.length };
}

/** Breadth first. */
export function collectTaskDescendants(start: TaskGraphNode, limit = Number.POSITIVE_INFINITY): TaskGraphNode[] {
  let descendants: TaskGraphNode[] = [];
  for (let level = [start]; level.length > 0 && descendants.length < limit; ) {
    const places = new Map<string | null, number>(level.map(({ id }, place) => [id, place]));
    const placeOfParent = ({ parentId }: TaskGraphNode) => places.get(parentId) ?? 0;
    level = readChildren(level)
      // Every node has one parent, so a loop can only lead back to the start.
      .filter(({ id }) => id !== start.id)
      .sort((a, b) => placeOfParent(a) - placeOfParent(b));
    descendants = descendants.concat(level);
  }
  return descendants.slice(0, limit);
}
