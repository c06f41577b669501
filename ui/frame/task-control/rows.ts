import type { TaskGraphNode } from '#bridge';

interface TaskRow {
  node: TaskGraphNode;
  /** How many forks lie between it and a task at the top. */
  depth: number;
}

/** The shallowest first, and among those the most recently updated. */
export function buildConversationTaskRows(nodes: TaskGraphNode[]): TaskRow[] {
  const tasks = new Map(nodes.filter(({ kind }) => kind === 'conversation').map((node) => [node.id, node]));

  function depthOf(node: TaskGraphNode): number {
    const lineage = new Set<TaskGraphNode>();
    for (let task = tasks.get(node.id); task && !lineage.has(task); task = tasks.get(task.parentId ?? '')) {
      lineage.add(task);
    }
    return lineage.size - 1;
  }

  return [...tasks.values()]
    .map((node) => ({ node, depth: depthOf(node) }))
    .sort((a, b) => a.depth - b.depth || b.node.updatedAt - a.node.updatedAt);
}
