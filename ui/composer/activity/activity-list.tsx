// A long task has thousands of calls, so only the entries in view are drawn.

import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { useMemo, useRef } from 'react';
import type { FollowUpStatus } from '#bridge';
import { ErrorBoundary, StatusDot, type Tone } from '#ui/kit';
import type { ToolCallCard } from '#ui/state';
import styles from './activity.module.css';
import type { FollowUpActivityItem } from './follow-up-activity';
import { type CallEntry, type Expansions, groupConsecutiveToolCalls, MULTI_AGENT_TOOL } from './grouping';
import { MultiAgentRunCard } from './multi-agent-run-card';
import { isPatchCall } from './results';
import { ToolUseCard } from './tool-use-card';
import { ToolUseGroup } from './tool-use-group';

const CLOSED_CARD_HEIGHT = 46;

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

interface ActivityListProps extends Expansions {
  calls: ToolCallCard[];
  followUps: FollowUpActivityItem[];
}

export function ActivityList({ calls, followUps, ...holder }: ActivityListProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const entries = useMemo((): Entry[] => {
    const grouped = groupConsecutiveToolCalls(calls);
    return followUps.length > 0 ? [{ kind: 'follow-ups', id: 'follow-ups', items: followUps }, ...grouped] : grouped;
  }, [calls, followUps]);
  // A patch may hold an edit, which would be lost if its card went when it is scrolled away.
  const kept = entries.flatMap((entry, index) => (holdsPatch(entry) ? [index] : []));

  const list = useVirtualizer({
    count: entries.length,
    getScrollElement: () => scroller.current,
    getItemKey: (index) => entries[index]?.id ?? index,
    estimateSize: () => CLOSED_CARD_HEIGHT,
    rangeExtractor: (range) => [...new Set([...defaultRangeExtractor(range), ...kept])].sort((a, b) => a - b),
    overscan: 8,
    gap: 2,
  });

  return (
    <div ref={scroller} className={styles.scroller}>
      <div className={styles.list} style={{ height: list.getTotalSize() }}>
        {list.getVirtualItems().map(({ key, index, start }) => (
          <div key={key} ref={list.measureElement} data-index={index} style={{ top: start }}>
            <ErrorBoundary what="This entry" resetKey={entries[index]}>
              {entries[index] && <EntryView entry={entries[index]} {...holder} />}
            </ErrorBoundary>
          </div>
        ))}
      </div>
    </div>
  );
}

function holdsPatch(entry: Entry): boolean {
  return entry.kind !== 'follow-ups' && isPatchCall(entry.kind === 'group' ? entry.items[0] : entry.call);
}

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
