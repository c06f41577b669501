/*
 * Shows the conversation tasks as an indented list with the controls of the selected one below.
 * `useTaskGraph` supplies the nodes and reloads them, `buildConversationTaskRows` orders them and
 * gives their depth, and `TaskActions` gets the selected node together with the same `reload`. The
 * selection is kept as an id, because a load replaces the node objects.
 */
import { CornerDownRight, Dot, RefreshCw } from 'lucide-react';
import { memo, useMemo, useState } from 'react';
import { Badge, IconButton, ListRow, SectionHeader, StateLine } from '#ui/kit';
import { buildConversationTaskRows } from './rows';
import { TaskActions } from './task-actions';
import styles from './task-control.module.css';
import { useTaskGraph } from './use-task-graph';

/**
 * Per fork: a task at depth 2 is moved in by 24 pixels.
 */
const INDENT_PX = 12;

export function TaskControlPanel() {
  const { nodes, failed, reload } = useTaskGraph();
  const rows = useMemo(() => buildConversationTaskRows(nodes ?? []), [nodes]);
  const [selectedId, setSelectedId] = useState<string>();
  // If the selected task is missing from a new load, the first node of the answer takes over. That
  // need not be the top row, since the rows are sorted by depth. Setting the state while drawing
  // settles after one more pass, when both ids agree; with no nodes both are undefined.
  const selected = nodes?.find(({ id }) => id === selectedId) ?? nodes?.[0];
  // The first task is selected once. The controls must not pass to whichever task was updated last.
  if (selected?.id !== selectedId) setSelectedId(selected?.id);

  // A failed reload keeps the nodes of the last good one, so the failure line shows only if no
  // load has ever succeeded.
  return (
    <section aria-label="Task graph" className={styles.panel}>
      <SectionHeader
        label="Task graph"
        heading="h3"
        trailing={<IconButton size="sm" icon={RefreshCw} label="Refresh" onClick={reload} />}
      />
      {!nodes && !failed && <StateLine state="loading">Loading tasks…</StateLine>}
      {!nodes && failed && <StateLine>Failed to load task graph</StateLine>}
      {nodes?.length === 0 && <StateLine>No tasks yet.</StateLine>}
      <ul className={styles.list}>
        {rows.map(({ node, depth }) => (
          <Row
            key={node.id}
            id={node.id}
            title={node.title || 'Untitled task'}
            status={node.status}
            unreadCount={node.metadata.unreadCount ?? 0}
            depth={depth}
            selected={node === selected}
            onSelect={setSelectedId}
          />
        ))}
      </ul>
      {selected && <TaskActions node={selected} reload={reload} />}
    </section>
  );
}

/**
 * `onSelect` must keep its identity between draws, as a state setter does, or `memo` would have no
 * effect.
 */
interface RowProps {
  id: string;
  title: string;
  status: string;
  unreadCount: number;
  depth: number;
  selected: boolean;
  onSelect(id: string): void;
}

/** Every load brings new nodes. With plain values, only the rows that have changed are drawn again. */
const Row = memo(function Row({ id, title, status, unreadCount, depth, selected, onSelect }: RowProps) {
  return (
    <ListRow
      row={{ as: 'li', style: { paddingLeft: depth * INDENT_PX } }}
      size="sm"
      icon={depth > 0 ? CornerDownRight : Dot}
      label={title}
      trailing={
        <>
          {unreadCount > 0 && (
            <Badge variant="count" tone="accent" title="Unread task events">
              {unreadCount}
            </Badge>
          )}
          <span className="caption push">{status}</span>
        </>
      }
      selected={selected}
      onClick={() => onSelect(id)}
    />
  );
});
