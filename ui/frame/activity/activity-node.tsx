/*
 * Draws an activity entry as a list item with its kind, detail line, status and buttons, then
 * calls itself for the children, so one call draws a whole subtree. Pins are read from and written
 * to the activity store. A stop request goes to the store that owns that kind of entry, under the
 * id that remains once the prefix is cut off.
 */
import { Bot, Clock, List, type LucideIcon, MessageSquare, Square, Star, Webhook } from 'lucide-react';
import { Badge, formatElapsed, Icon, IconButton, type Tone } from '#ui/kit';
import { useActivityStore, useChatStore, useWorkflowsStore } from '#ui/state';
import styles from './activity.module.css';
import type { ActivityEntry, ActivityKind, ActivityStatus } from './entries';

/**
 * The `Record` type makes the compiler ask for a label and an icon as soon as a kind is added; the
 * table of tones below does the same for a status.
 */
const KINDS: Record<ActivityKind, { label: string; icon: LucideIcon }> = {
  conversation: { label: 'Chat', icon: MessageSquare },
  workflow: { label: 'Flow', icon: List },
  agent: { label: 'Agent', icon: Bot },
  cron: { label: 'Cron', icon: Clock },
  loop: { label: 'Loop', icon: Clock },
  hook: { label: 'Hook', icon: Webhook },
};

const STATUS_TONE: Record<ActivityStatus, Tone> = {
  running: 'accent',
  pending: 'warning',
  done: 'success',
  error: 'error',
  aborted: 'muted',
  idle: 'muted',
  disabled: 'muted',
};

/** One row of the tree, with its children beneath it. */
export function ActivityNode({ entry }: { entry: ActivityEntry }) {
  const { id, title, status, children = [] } = entry;
  // The selector returns a boolean, so a change to the pins of other rows does not by itself
  // redraw this one.
  const pinned = useActivityStore((activity) => activity.pinnedIds.includes(id));
  const kind = KINDS[entry.kind];
  const detail = detailOf(entry);
  return (
    <li>
      <div className={styles.row}>
        <Icon icon={kind.icon} size="sm" tone="muted" />
        <div className="grow">
          <div className="inline" data-gap="6">
            <span className="truncate" title={title}>
              {title}
            </span>
            <span className="caption">{kind.label}</span>
          </div>
          {detail && (
            <div className="caption truncate" title={detail}>
              {detail}
            </div>
          )}
        </div>
        <div className={styles.actions}>
          {entry.canAbort && (
            <IconButton
              size="sm"
              icon={Square}
              iconSize="xs"
              filled
              label={`Stop ${title}`}
              title="Stop"
              // The second half of a double click would stop the row that has moved up.
              onClick={(click) => click.detail < 2 && abortNode(entry)}
            />
          )}
          <IconButton
            size="sm"
            icon={Star}
            filled={pinned}
            label={`${pinned ? 'Unpin' : 'Pin'} ${title}`}
            title={pinned ? 'Unpin from watching tray' : 'Pin to watching tray'}
            onClick={() => useActivityStore.getState().togglePinned(id)}
          />
        </div>
        <Badge tone={STATUS_TONE[status]}>{status}</Badge>
      </div>
      {children.length > 0 && (
        <ul className={styles.children}>
          {children.map((child) => (
            <ActivityNode key={child.id} entry={child} />
          ))}
        </ul>
      )}
    </li>
  );
}

/**
 * Joins the parts that have something to say: an empty subtitle, a missing start and an estimate
 * of 0 all drop out. With the subtitle `explore`, a start at 1000 and a finish at 1400, the result
 * is `explore · <1s`.
 */
function detailOf({ subtitle, startedAt, finishedAt, tokenEstimate }: ActivityEntry): string {
  // Without a finish the time runs up to now, so it advances only when something draws the row
  // again.
  const elapsed = startedAt && elapsedText((finishedAt ?? Date.now()) - startedAt);
  const tokens = tokenEstimate && `~${tokenEstimate.toLocaleString()} tok`;
  return [subtitle, elapsed, tokens].filter(Boolean).join(' · ');
}

/**
 * A negative span, as from clocks that disagree, also gives `<1s`.
 */
function elapsedText(ms: number): string {
  return ms < 1000 ? '<1s' : formatElapsed(ms);
}

/** The outcome is not reported: the row shows it. */
function abortNode({ id, kind }: ActivityEntry): void {
  // Cuts at the first colon only, so an own id that contains colons stays whole: `loop:a:b` gives
  // `a:b`. A `workflow-agent:` id would keep its run id here, but those entries never set
  // `canAbort` and so get no stop button.
  const ownId = id.slice(id.indexOf(':') + 1);
  // The chat is stopped without an id: the call acts on the stream of the chat store. Cron and
  // hook entries match none of these branches.
  if (kind === 'conversation') void useChatStore.getState().cancelStream();
  if (kind === 'workflow') void useWorkflowsStore.getState().stopRun(ownId);
  if (kind === 'agent') void useActivityStore.getState().stopAgent(ownId);
  if (kind === 'loop') void useActivityStore.getState().cancelWakeup(ownId);
}
