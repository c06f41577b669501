/*
 * Shows one button that sums up the selected task's tool calls and follow-ups, with a popover that
 * lists them. Everything but the open flag and the expansions comes from the chat store, so the
 * chip follows whichever task is active. The visible calls and presented follow-ups are derived
 * once per change, then feed the count, the dot's state and the list alike. Loading and failure of
 * the stored history appear in the popover beside whatever is already known, and a failure offers
 * a retry.
 */
import { X } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { Button, counted, ErrorBoundary, IconButton, PopoverMenu, StateLine, StatusDot, Toolbar } from '#ui/kit';
import { isUnderWay, type ToolCallCard, useChatStore } from '#ui/state';
import styles from './activity.module.css';
import { ActivityList } from './activity-list';
import { type FollowUpActivityItem, presentFollowUpActivity } from './follow-up-activity';

/**
 * The keys are the answers of activityState. The tone colours the button, and the dot's label puts
 * the same state into words.
 */
const STATES = {
  empty: { tone: 'muted', dot: { hollow: true, label: 'no tool activity' } },
  running: { tone: 'accent', dot: { tone: 'accent', pulse: true, label: 'tools running' } },
  errored: { tone: 'error', dot: { tone: 'error', label: 'tool error' } },
  unknown: { tone: undefined, dot: { label: 'tool outcomes unavailable' } },
  succeeded: { tone: undefined, dot: { tone: 'success', label: 'tools succeeded' } },
} as const;

/** Counts the selected task's tool calls and follow-ups, and opens their list. */
export function ToolActivityChip() {
  const taskId = useChatStore((state) => state.activeConversationId);
  const toolCalls = useChatStore((state) => state.toolCalls);
  const records = useChatStore((state) => state.followUps);
  const loading = useChatStore((state) => state.toolHistoryLoading);
  const error = useChatStore((state) => state.toolHistoryError);
  const anchor = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  // Keyed by call or group id, and filled only by the user's clicks. A card without an entry
  // decides for itself whether it is open. The map is copied on each change, because React skips a
  // state update that hands back the same object.
  const [expansions, setExpansions] = useState(new Map<string, boolean>());

  // The popover would otherwise stay open over the list of another task.
  useEffect(() => setOpen(false), [taskId]);

  // Hidden calls go before anything is counted, so that the number, the dot and the list agree.
  const calls = useMemo(() => toolCalls.filter((call) => !call.transcriptHidden), [toolCalls]);
  const followUps = useMemo(() => presentFollowUpActivity(records), [records]);
  const count = calls.length + followUps.length;
  const summary = `${count} ${count === 1 ? 'activity' : 'activities'}`;
  const { tone, dot } = STATES[activityState(calls, followUps, loading || error !== null)];

  return (
    <>
      <Button
        ref={anchor}
        size="sm"
        plain
        tone={tone}
        caret="up"
        aria-label={`Tool activity: ${summary}`}
        aria-haspopup="dialog"
        aria-expanded={open}
        title={
          count === 0
            ? 'No turn activity yet — click to open the activity log'
            : `${counted(count, 'activity item')} this conversation — click to inspect`
        }
        onClick={() => setOpen(!open)}
      >
        <StatusDot {...dot} />
        {summary}
      </Button>
      <PopoverMenu
        open={open}
        onClose={() => setOpen(false)}
        anchorRef={anchor}
        align="top-end"
        width={520}
        role="dialog"
        ariaLabel="Turn activity"
      >
        <div className={styles.popover}>
          <Toolbar ruled>
            <h2 className="label grow">Turn activity · {counted(count, 'item')}</h2>
            <IconButton icon={X} label="Close" size="sm" onClick={() => setOpen(false)} />
          </Toolbar>
          {loading && <StateLine state="loading">Loading stored outcomes...</StateLine>}
          {error && (
            <StateLine state="error" retryLabel="Retry history" onRetry={useChatStore.getState().refreshToolHistory}>
              {error}
            </StateLine>
          )}
          {count === 0 ? (
            <StateLine>
              No turn activity in this conversation yet.
              <br />
              Tool calls and follow-up states show up here as work runs.
            </StateLine>
          ) : (
            <ErrorBoundary what="The activity">
              <ActivityList
                calls={calls}
                followUps={followUps}
                expansions={expansions}
                onExpansionChange={(id, isOpen) => setExpansions(new Map(expansions).set(id, isOpen))}
              />
            </ErrorBoundary>
          )}
        </div>
      </PopoverMenu>
    </>
  );
}

/**
 * The order of the checks ranks the states: work under way hides an error, and an error hides a
 * doubtful outcome. With one failed call and one accepted follow-up the chip says running, and
 * turns to errored once that follow-up has been delivered.
 */
function activityState(calls: ToolCallCard[], followUps: FollowUpActivityItem[], historyMissing: boolean) {
  const statuses = new Set([...calls, ...followUps].map(({ status }) => status));
  // Comes first because an empty set would otherwise fall through to succeeded or unknown.
  if (statuses.size === 0) return 'empty';
  if (calls.some(isUnderWay) || statuses.has('accepted')) return 'running';
  if ((['error', 'denied', 'rejected', 'recovered'] as const).some((status) => statuses.has(status))) return 'errored';
  // Success is claimed only when the history is complete and no single outcome is unknown.
  return historyMissing || statuses.has('unknown') ? 'unknown' : 'succeeded';
}
