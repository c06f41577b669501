/*
 * Shows the title, activity and unread agent results of the chosen session, with buttons for what
 * can be done with it. Resuming and duplicating are left to the caller, while archiving goes
 * straight to the sessions store.
 */
import type { Conversation } from '#bridge';
import { Button, classes, formatTimestamp, StateLine } from '#ui/kit';
import { useSessionsStore } from '#ui/state';
import styles from './sessions.module.css';

interface SessionDetailPaneProps {
  session: Conversation | undefined;
  onResume(id: string): void;
  onDuplicate(id: string): void;
}

export function SessionDetailPane({ session, onResume, onDuplicate }: SessionDetailPaneProps) {
  // Called before the early return because hooks must run on each render. A missing session or a
  // missing entry counts as 0, which hides the unread line.
  const unread = useSessionsStore((sessions) => (session && sessions.unreadAgentResults[session.id]) ?? 0);
  if (!session) return <StateLine>No session selected.</StateLine>;

  const { id, archived, messageCount, updatedAt } = session;
  const title = session.title || 'Untitled task';
  // The archive button sends the opposite of the current state, so it also restores. A title
  // containing "workflow" in any case, such as "Nightly Workflow", adds a second button that makes
  // the same resume call.
  return (
    <div className={classes('stack', styles.detailPane)} data-gap="4">
      <p className="label truncate" title={title}>
        {title}
      </p>
      <p className="caption">
        {messageCount} messages · last active {formatTimestamp(updatedAt)}
      </p>
      {unread > 0 && (
        <p className="caption toned" data-tone="accent">
          {unread} unread agent {unread === 1 ? 'result' : 'results'}
        </p>
      )}
      <div className={styles.detailActions}>
        <Button size="sm" variant="secondary" onClick={() => onResume(id)}>
          Resume
        </Button>
        <Button size="sm" variant="secondary" onClick={() => onDuplicate(id)}>
          Duplicate
        </Button>
        <Button size="sm" variant="secondary" onClick={() => useSessionsStore.getState().archive(id, !archived)}>
          {archived ? 'Restore' : 'Archive'}
        </Button>
        {/workflow/i.test(title) && (
          <Button size="sm" variant="secondary" onClick={() => onResume(id)}>
            Resume workflow
          </Button>
        )}
      </div>
    </div>
  );
}
