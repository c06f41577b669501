/*
 * Lists the work going on behind the chat in four sections: tool calls, running agents, pending
 * wake-ups and scheduled automations. Tool calls come from the chat store and the rest from the
 * activity store, which is refreshed on mount, after a settled turn and by button. The lists are
 * filtered here, and the live count in the header is computed from the results. Stop and cancel go
 * through the store and answer with a toast.
 */
import { CircleCheck } from 'lucide-react';
import { type ComponentProps, type ReactNode, useEffect, useMemo, useState } from 'react';
import { cutText } from '#bridge';
import { Badge, Button, StateLine, StatusDot } from '#ui/kit';
import {
  isUnderWay,
  onTurnSettled,
  type ToolCallCard,
  toast,
  toggled,
  useActivityStore,
  useChatStore,
} from '#ui/state';
import { BodyHeader, ListSection, ListSections } from '../tool-panel/body';
import { PanelEmptyState } from '../tool-panel/empty-state';
import styles from './background.module.css';
import { formatRelative } from './format-relative';
import { ToolCallRow } from './tool-call-row';

/**
 * Length to which the prompt is cut when it stands in for a wake-up's missing reason.
 */
const PROMPT_CHARS = 80;

const idOf = ({ id }: { id: string }) => id;
const callIdOf = ({ callId }: ToolCallCard) => callId;

/** The tool calls of the selected task, and the agents, wake-ups and automations of all tasks. */
export function BackgroundTasksPanel() {
  const toolCalls = useChatStore((chat) => chat.toolCalls);
  const { agentRuns, wakeups, automations, error, refresh, stopAgent, cancelWakeup } = useActivityStore();
  // Holds call ids and not row positions, so an open row stays open when a newer call moves it
  // down.
  const [expandedIds, setExpandedIds] = useState<string[]>([]);

  // React runs what onTurnSettled returns as the cleanup of the effect, so the return has to stay.
  useEffect(() => {
    void refresh();
    // No event tells of a wake-up or an automation that a turn has set up.
    return onTurnSettled(refresh);
  }, [refresh]);

  // Newest first, with calls that lack a start time at the end, as they count as 0. The filter has
  // to come before the sort: it makes a new array, while sort works in place and would otherwise
  // reorder the store's own array.
  const calls = useMemo(
    () => toolCalls.filter((call) => !call.transcriptHidden).sort((a, b) => (b.startedAt ?? 0) - (a.startedAt ?? 0)),
    [toolCalls],
  );
  const agents = useMemo(() => agentRuns.filter(({ status }) => status === 'running'), [agentRuns]);
  const pending = useMemo(() => wakeups.filter(({ status }) => status === 'pending'), [wakeups]);
  // With three calls of which one is under way, two agents and one pending wake-up, this is 4.
  // Finished calls and automations don't count, so the empty state below tests their lengths as
  // well: the list can be showing while the badge reads "0 live".
  const liveCount = calls.filter(isUnderWay).length + agents.length + pending.length;

  async function stop(id: string): Promise<void> {
    // Failure is told by the store's result and not by an exception, so the toast is chosen on the
    // value.
    if (await stopAgent(id)) toast.success('Agent stop requested');
    else toast.error('Could not stop agent run');
  }

  async function cancel(id: string): Promise<void> {
    if (await cancelWakeup(id)) toast.success('Wakeup cancelled');
    else toast.error('Could not cancel wakeup');
  }

  return (
    <>
      <BodyHeader>
        <Badge tone={liveCount > 0 ? 'accent' : 'muted'}>{liveCount} live</Badge>
        <ActionButton
          className="push"
          title="Refresh agent runs + wakeups + automations"
          label="Refresh"
          busyLabel="Refreshing..."
          action={refresh}
        />
      </BodyHeader>
      {error && (
        <StateLine state="error" onRetry={refresh}>
          {error}
        </StateLine>
      )}
      {liveCount + calls.length + automations.length === 0 && !error ? (
        <PanelEmptyState
          icon={CircleCheck}
          title="All clear"
          body="No agent runs, tool calls, wakeups, or scheduled tasks are active."
        />
      ) : (
        <ListSections>
          <ListSection label="Tool calls" items={calls} idOf={callIdOf} rowHeight={46}>
            {(call) => (
              <ToolCallRow
                call={call}
                expanded={expandedIds.includes(call.callId)}
                onToggle={() => setExpandedIds(toggled(expandedIds, call.callId))}
              />
            )}
          </ListSection>
          <ListSection label="Agents" items={agents} idOf={idOf} rowHeight={28}>
            {({ id, label, agentType, startedAt }) => (
              <WorkRow label={label || agentType} when={formatRelative(startedAt)}>
                <ActionButton size="sm" tone="error" label="Stop" busyLabel="..." action={() => stop(id)} />
              </WorkRow>
            )}
          </ListSection>
          <ListSection label="Wakeups" items={pending} idOf={idOf} rowHeight={28}>
            {({ id, reason, prompt, fireAt }) => (
              <WorkRow label={reason || cutText(prompt, PROMPT_CHARS)} when={formatRelative(fireAt)}>
                <ActionButton size="sm" label="Cancel" busyLabel="..." action={() => cancel(id)} />
              </WorkRow>
            )}
          </ListSection>
          <ListSection label="Scheduled" items={automations} idOf={idOf} rowHeight={28}>
            {({ label, cron, enabled }) => <WorkRow label={label} when={<code>{cron}</code>} off={!enabled} />}
          </ListSection>
        </ListSections>
      )}
    </>
  );
}

interface WorkRowProps {
  label: string;
  when: ReactNode;
  /**
   * Set for a disabled automation. When false, data-off becomes undefined and React leaves the
   * attribute out, so a style can match on its mere presence.
   */
  off?: boolean;
  children?: ReactNode;
}

function WorkRow({ label, when, off, children }: WorkRowProps) {
  return (
    <div className={`inline ${styles.work}`} data-off={off || undefined}>
      <StatusDot tone={off ? 'muted' : 'accent'} />
      <span className="grow truncate" title={label}>
        {label}
      </span>
      <span className={`caption truncate ${styles.when}`}>{when}</span>
      {children}
    </div>
  );
}

interface ActionButtonProps extends ComponentProps<typeof Button> {
  label: string;
  busyLabel: string;
  action(): Promise<void>;
}

/**
 * Keeps its own busy flag, so stopping one agent marks that row's button and no other. The
 * remaining props are spread last, which lets a caller's own busy or onClick win over the ones set
 * here.
 */
function ActionButton({ label, busyLabel, action, ...button }: ActionButtonProps) {
  const [busy, setBusy] = useState(false);
  async function run(): Promise<void> {
    // The flag is cleared only when the action resolves, so an action passed in has to handle its
    // own failures instead of rejecting.
    setBusy(true);
    await action();
    setBusy(false);
  }
  return (
    <Button busy={busy} onClick={run} {...button}>
      {busy ? busyLabel : label}
    </Button>
  );
}
