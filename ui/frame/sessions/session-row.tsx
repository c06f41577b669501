/*
 * Draws one task as a list row with its state, a pin button and a menu of actions, or as a rename
 * form while its name is being edited. What differs between tasks comes in as props and the
 * component is memoized, so a new drawing of the list skips the rows whose props are unchanged.
 * With sorting passed in, the row can be dragged and its menu gains the two pin moves.
 */
import { GripVertical, Pin } from 'lucide-react';
import { type MouseEvent, memo } from 'react';
import type { Conversation } from '#bridge';
import { Badge, classes, confirmAction, IconButton, ListRow, StatusDot, useMenu } from '#ui/kit';
import { useSessionsStore } from '#ui/state';
import { ActionsMenu, type RowAction } from '../sidebar/actions-menu';
import { RenameForm } from '../sidebar/rename-form';
import { useRenaming } from '../sidebar/use-renaming';
import type { PinSorting } from './pin-sorting';
import styles from './sessions.module.css';

interface SessionRowProps {
  entry: Conversation;
  when: string;
  active: boolean;
  running: boolean;
  unread: number;
  dragging: boolean;
  /** Only in the tab of the pinned tasks. */
  sorting?: PinSorting;
  onSelect(id: string): void;
  onFork(id: string): void;
}

export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { entry, when, active, running, unread, dragging, sorting, onSelect, onFork } = props;
  const { id, archived } = entry;
  const title = entry.title || 'Untitled task';
  const pinned = entry.pinnedAt !== null;
  // Read without subscribing: changes in the store reach the row through its props.
  const { archive, rename, setPinned } = useSessionsStore.getState();
  const menu = useMenu('bottom-end');
  const { renaming, nameRef, startRenaming, stopRenaming } = useRenaming();

  // This early return must stay below the hooks, since React needs the same hooks in the same
  // order at each drawing.
  if (renaming) {
    return (
      <li>
        <RenameForm label="Rename task" name={title} onSave={(name) => rename(id, name)} onDone={stopRenaming} />
      </li>
    );
  }

  // A step of -1 goes towards the top. At either end of the list the move finds no place and
  // changes nothing.
  const moves: RowAction[] = [
    { label: 'Move pin up', run: () => sorting?.move(id, -1) },
    { label: 'Move pin down', run: () => sorting?.move(id, 1) },
  ];
  const actions: RowAction[] = [
    { label: 'Resume here', run: () => onSelect(id) },
    { label: 'Rename', run: startRenaming },
    { label: 'Fork task', run: () => onFork(id) },
    { label: archived ? 'Unarchive' : 'Archive', run: () => archive(id, !archived) },
    ...(sorting ? moves : []),
    { label: 'Delete', tone: 'error', run: () => confirmAndDelete(entry) },
  ];

  // Keeps the browser's own context menu away, and opens the same menu as the button of the row.
  function openMenu(event: MouseEvent) {
    event.preventDefault();
    menu.open();
  }

  const pinButton = (
    <IconButton
      size="sm"
      icon={Pin}
      label={pinned ? 'Unpin' : 'Pin'}
      filled={pinned}
      tone={pinned ? 'accent' : undefined}
      // The row leaves the tab, and the second half of a double click would hit the next one.
      onClick={(click) => click.detail < 2 && setPinned(id, !pinned)}
    />
  );

  // The pin button of a pinned task is a fixed action, and otherwise it sits among the other
  // actions. Without sorting, the spread of dragProps adds nothing to the list item.
  return (
    <ListRow
      ref={nameRef}
      label={title}
      detail={`${entry.messageCount} msg · ${when}`}
      icon={sorting && GripVertical}
      leading={running && <StatusDot pulse tone="accent" label="Running task" />}
      trailing={
        unread > 0 && (
          <Badge variant="count" tone="accent">
            {unread}
          </Badge>
        )
      }
      aria-current={active ? 'page' : undefined}
      onClick={() => onSelect(id)}
      className={classes(styles.row, dragging && styles.dragged)}
      row={{ as: 'li', onContextMenu: openMenu, ...sorting?.dragProps(id) }}
      fixedActions={pinned && pinButton}
      actions={
        <>
          {!pinned && pinButton}
          <ActionsMenu label="Task actions" subject={title} actions={actions} minWidth={160} menu={menu} />
        </>
      }
    />
  );
});

/**
 * Nothing is deleted until the question is answered with yes. A task with an empty title is asked
 * about as "this session".
 */
async function confirmAndDelete({ id, title }: Conversation): Promise<void> {
  if (await confirmAction(`Delete "${title || 'this session'}"?`)) await useSessionsStore.getState().deleteSession(id);
}
