/*
 * Folds several calls into one entry whose header borrows the first call and adds the number of
 * calls and their total time. The mark says that all succeeded without checking, so a group must
 * hold only successful calls, and at least one.
 */
import { Check } from 'lucide-react';
import { counted, ErrorBoundary, Icon } from '#ui/kit';
import styles from './activity.module.css';
import { CallHeader } from './call-header';
import { formatCallElapsed } from './call-texts';
import type { CallGroup, Expansions } from './grouping';
import { ToolUseCard } from './tool-use-card';

/**
 * The same expansions serve the group and its cards, so group ids and call ids must differ. Once
 * the group has an entry of its own, the cards' entries no longer decide. Calls without a duration
 * add nothing to the total: 1200, none and 300 make 1500.
 */
export function ToolUseGroup({ group: { id, items }, ...holder }: { group: CallGroup } & Expansions) {
  // A card that the user is reading stays in sight when a later call folds it into a group.
  const open = holder.expansions.get(id) ?? items.some(({ callId }) => holder.expansions.get(callId));
  return (
    <div className={styles.entry} data-tool-group-id={id}>
      <CallHeader
        call={items[0]}
        note={counted(items.length, 'call')}
        elapsed={formatCallElapsed(items.reduce((total, { duration = 0 }) => total + duration, 0))}
        mark={<Icon icon={Check} size="sm" tone="success" label="all succeeded" />}
        open={open}
        onToggle={(next) => holder.onExpansionChange(id, next)}
      />
      {open && (
        <div className={styles.members}>
          {items.map((call) => (
            <ErrorBoundary key={call.callId} what="This tool call" resetKey={call}>
              <ToolUseCard call={call} {...holder} />
            </ErrorBoundary>
          ))}
        </div>
      )}
    </div>
  );
}
