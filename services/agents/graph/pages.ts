// The whole graph, the most recently updated nodes first, a page at a time.

import type { TaskGraphNode, TaskGraphPage, TaskGraphQuery } from '#bridge';
import { asString, clampInteger, isRecord, parseJson } from '#services/base';
import { listPendingAsyncEvents } from '#services/turns';
import { edgeTo, NODE_KINDS, readAllNodes, readChildren } from './nodes';

const DEFAULT_PAGE_SIZE = 50;
const MAX_PAGE_SIZE = 200;
const MAX_UNREAD_COUNT = 100;

type Place = Pick<TaskGraphNode, 'updatedAt' | 'id'>;

/** The only read that counts the notices which wait for each task. */
export function loadTaskGraph(query: TaskGraphQuery): TaskGraphPage {
  const page = buildTaskGraph(query);
  for (const { kind, metadata } of page.nodes) {
    if (kind !== 'conversation') continue;
    metadata.unreadCount = listPendingAsyncEvents(metadata.entityId, MAX_UNREAD_COUNT).length;
  }
  return page;
}

/**
 * Leaves unreadCount at the 0 that the query put there.
 */
export function listTaskSnapshots(query: Omit<TaskGraphQuery, 'includeKinds'>): TaskGraphPage {
  return buildTaskGraph({ ...query, includeKinds: ['conversation'] });
}

/**
 * Reads and sorts everything anew for each page, so `total` counts the nodes from the cursor
 * onwards and shrinks from page to page.
 */
function buildTaskGraph({ rootConversationId, includeKinds, cursor, limit }: TaskGraphQuery): TaskGraphPage {
  // The cursor names the last node already delivered. Only nodes strictly after it pass the filter
  // below, whether or not that node still exists.
  const after = cursor ? decodeCursor(cursor) : undefined;
  const found = readAllNodes(NODE_KINDS.filter((kind) => !includeKinds?.length || includeKinds.includes(kind)))
    .filter((node) => !rootConversationId || node.rootConversationId === rootConversationId)
    .filter((node) => !after || comparePlaces(after, node) < 0)
    .sort(comparePlaces);
  const nodes = found.slice(0, clampInteger(limit, DEFAULT_PAGE_SIZE, 1, MAX_PAGE_SIZE));
  const last = nodes.at(-1);
  // Null on the last page, also when the nodes exactly fill it, so a reader never fetches an empty
  // page for nothing.
  const nextCursor = last && found.length > nodes.length ? encodeCursor(last) : null;
  return { nodes, edges: edgesTouching(nodes), nextCursor, total: found.length };
}

function edgesTouching(nodes: TaskGraphNode[]) {
  // Takes in the children that lie outside the page, so that their edges show too. The map keeps a
  // node once when it is both on the page and a child of another node there.
  const ends = new Map([...readChildren(nodes), ...nodes].map((node) => [node.id, node]));
  return [...ends.values()]
    .sort((a, b) => NODE_KINDS.indexOf(a.kind) - NODE_KINDS.indexOf(b.kind))
    .flatMap((node) => edgeTo(node) ?? []);
}

function comparePlaces(a: Place, b: Place): number {
  // Newest first. Equal ages fall back to the id, since without a strict order a cursor could skip
  // or repeat nodes.
  return b.updatedAt - a.updatedAt || Number(a.id > b.id) - Number(a.id < b.id);
}

function encodeCursor({ updatedAt, id }: Place): string {
  return Buffer.from(JSON.stringify({ updatedAt, id })).toString('base64url');
}

/**
 * The text comes back from the caller, so its shape is checked before it is used as a place.
 */
function decodeCursor(cursor: string): Place {
  const place = parseJson(Buffer.from(String(cursor), 'base64url').toString());
  if (isRecord(place) && Number.isFinite(place.updatedAt) && asString(place.id)) return place as Place;
  throw new Error('task-graph: invalid cursor');
}
