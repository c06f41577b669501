// A long task has thousands of calls, so only the entries in view are drawn.

import { useMemo } from 'react';
import type { FollowUpStatus } from '#bridge';
import { ErrorBoundary, StatusDot, type Tone, VirtualList } from '#ui/kit';
import type { ToolCallCard } from '#ui/state';
import styles from './activity.module.css';
import type { FollowUpActivityItem } from './follow-up-activity';
import { type CallEntry, type Expansions, groupConsecutiveToolCalls, MULTI_AGENT_TOOL } from './grouping';
import { MultiAgentRunCard } from './multi-agent-run-card';
import { isPatchCall } from './results';
import { ToolUseCard } from './tool-use-card';
import { ToolUseGroup } from './tool-use-group';

const CLOSED_CARD_HEIGHT = 46;

/**
 * The Record type makes a status without a tone a type error, so a new FollowUpStatus must be
 * given one here.
 */
const FOLLOW_UP_TONE: Record<FollowUpStatus, Tone> = {
  accepted: 'accent',
  queued: 'success',
  delivered: 'success',
  rejected: 'warning',
  recovered: 'warning',
  cancelled: 'muted',
  deleted: 'muted',
};

type Entry = CallEntry | { kind: 'follow-ups'; id: string; items: FollowUpActivityItem[] };

/**
 * Defined outside the component, so the list gets the same function on every render.
 */
const idOf = ({ id }: Entry) => id;

interface ActivityListProps extends Expansions {
  calls: ToolCallCard[];
  followUps: FollowUpActivityItem[];
}

export function ActivityList({ calls, followUps, ...holder }: ActivityListProps) {
  // The follow-ups share one entry at the top, which is left out when there are none. The memo
  // keeps the entry objects the same while both inputs are; otherwise every render would hand the
  // error boundaries a new resetKey.
  const entries = useMemo((): Entry[] => {
    const grouped = groupConsecutiveToolCalls(calls);
    return followUps.length > 0 ? [{ kind: 'follow-ups', id: 'follow-ups', items: followUps }, ...grouped] : grouped;
  }, [calls, followUps]);
  // A patch may hold an edit, which would be lost if its card went when it is scrolled away.
  const kept = entries.flatMap((entry, index) => (holdsPatch(entry) ? [index] : []));

  return (
    <VirtualList
      className={styles.scroller}
      items={entries}
      idOf={idOf}
      rowHeight={CLOSED_CARD_HEIGHT}
      gap={2}
      keptIndexes={kept}
    >
      {(entry) => (
        <ErrorBoundary what="This entry" resetKey={entry}>
          <EntryView entry={entry} {...holder} />
        </ErrorBoundary>
      )}
    </VirtualList>
  );
}

/**
 * The calls of a group share one tool name, so the first item answers for all of them.
 */
function holdsPatch(entry: Entry): boolean {
  return entry.kind !== 'follow-ups' && isPatchCall(entry.kind === 'group' ? entry.items[0] : entry.call);
}

/**
 * Picks the card for an entry. Multi-agent runs need a check only among single calls, since
 * grouping never folds them. Their card keeps its open state itself and so gets no expansions,
 * whereas groups and ordinary calls receive the expansions and the callback that changes them.
 */
function EntryView({ entry, ...holder }: { entry: Entry } & Expansions) {
  if (entry.kind === 'follow-ups') return <FollowUpStates items={entry.items} />;
  if (entry.kind === 'group') return <ToolUseGroup group={entry} {...holder} />;
  if (entry.call.toolName === MULTI_AGENT_TOOL) return <MultiAgentRunCard call={entry.call} />;
  return <ToolUseCard call={entry.call} {...holder} />;
}

function FollowUpStates({ items }: { items: FollowUpActivityItem[] }) {
  return (
    <ul className={styles.followUps} aria-label="Follow-up activity">
      {items.map(({ id, status, label, detail }) => (
        <li key={id}>
          <StatusDot tone={FOLLOW_UP_TONE[status]} pulse={status === 'accepted'} />
          <span>{label}</span>
          <span className="caption">{detail}</span>
        </li>
      ))}
    </ul>
  );
}
