// Only the stream card follows the stream: the lists may hold thousands of rows.

import { Check, X } from 'lucide-react';
import { type ReactNode, useMemo } from 'react';
import { capText } from '#bridge';
import { Card, formatElapsed, Icon, Spinner, StatusDot, useNow } from '#ui/kit';
import { type ArtifactActivity, type ToolCallCard, type ToolCallStatus, useChatStore } from '#ui/state';
import { activityFromArtifactTool } from '#ui/transcript';
import { ListSection, ListSections } from '../tool-panel/body';
import { streamProgress, summarizeArgs } from './feed-texts';
import styles from './sources.module.css';

/**
 * One element shared by both tables below.
 */
const RUNNING = <StatusDot tone="accent" pulse label="running" />;

/**
 * The queued, complete and error marks need no label, because `ActivityRow` writes the status out
 * beside them.
 */
const ARTIFACT_MARKS: Record<ArtifactActivity['status'], ReactNode> = {
  queued: <StatusDot hollow />,
  running: RUNNING,
  complete: <Icon icon={Check} size="sm" tone="success" />,
  error: <Icon icon={X} size="sm" tone="error" />,
};

/**
 * These marks carry labels because `CallRow` shows the status by its mark alone. A status without
 * an entry gets a plain dot labelled with the status itself.
 */
const CALL_MARKS: Partial<Record<ToolCallStatus, ReactNode>> = {
  pending: <Spinner label="pending" />,
  running: RUNNING,
  success: <Icon icon={Check} size="sm" tone="success" label="success" />,
  error: <Icon icon={X} size="sm" tone="error" label="error" />,
};

const activityId = ({ id }: ArtifactActivity) => id;
const callId = (call: ToolCallCard) => call.callId;

/**
 * Subscribes to the streaming flag and the two lists but not to the streamed text, which
 * `StreamCard` reads for itself. A call that counts as artifact activity appears in both sections.
 */
export function ActivityFeed() {
  const isStreaming = useChatStore((chat) => chat.isStreaming);
  const calls = useChatStore((chat) => chat.toolCalls);
  const operations = useChatStore((chat) => chat.artifactActivities);
  const activities = useMemo(() => {
    // A call that yields no activity becomes an empty array, which `flatMap` drops.
    const ofCalls = calls.flatMap((call) => activityFromArtifactTool(call) ?? []);
    // Sorts newest first: operations started at 10 and 30 and a call at 20 come out as 30, 20, 10.
    // The spread makes a new array, so sorting does not reorder the store's own list. On equal
    // starts, operations stay ahead of calls.
    return [...operations, ...ofCalls].sort((a, b) => b.startedAt - a.startedAt);
  }, [operations, calls]);

  return (
    <>
      {isStreaming && <StreamCard />}
      <ListSections>
        <ListSection
          label="Artifact activity"
          empty="No visualization, edit, or file-open activity yet."
          items={activities}
          idOf={activityId}
          rowHeight={44}
        >
          {(activity) => <ActivityRow {...activity} />}
        </ListSection>
        <ListSection label="Tool calls" empty="No tools invoked yet." items={calls} idOf={callId} rowHeight={44}>
          {(call) => <CallRow {...call} />}
        </ListSection>
      </ListSections>
    </>
  );
}

/**
 * Mounted only during a stream. The elapsed time is left out while the store has no start time.
 */
function StreamCard() {
  const content = useChatStore((chat) => chat.streamingContent);
  const reasoning = useChatStore((chat) => chat.streamingReasoning);
  const startedAt = useChatStore((chat) => chat.streamStartedAt);
  const now = useNow(1000);
  // Separately streamed reasoning is used as it is; otherwise reasoning is parsed out of the
  // content. With 200 characters of reasoning and no content yet, the phase is `thinking…` and the
  // amount `~50 reasoning`, at four characters a token.
  const { phase, amounts } = streamProgress(content, reasoning);
  return (
    <Card density="compact" className={`stack ${styles.stream}`} data-gap="2">
      <p className="inline">
        <StatusDot tone="accent" pulse />
        {phase}
        {startedAt !== null && <span className="caption push">{formatElapsed(now - startedAt)}</span>}
      </p>
      <p className="caption">{amounts}</p>
    </Card>
  );
}

/**
 * An error takes the place of the detail, and an empty error string falls through to it. A status
 * unknown to the table gets the error mark.
 */
function ActivityRow({ status, label, error, detail }: ArtifactActivity) {
  return (
    <div className={styles.entry}>
      <span className={styles.mark}>{ARTIFACT_MARKS[status] ?? ARTIFACT_MARKS.error}</span>
      <span className="truncate" title={label}>
        {label}
      </span>
      <span className="caption">{status}</span>
      <Note text={error || detail} failed={Boolean(error)} />
    </div>
  );
}

/**
 * The result is shown only for a failed call. A duration of 0 is still drawn, since only
 * `undefined` hides it.
 */
function CallRow({ status, serverId, toolName, duration, args, result }: ToolCallCard) {
  const name = `${serverId}:${toolName}`;
  return (
    <div className={styles.entry}>
      <span className={styles.mark}>{CALL_MARKS[status] ?? <StatusDot label={status} />}</span>
      <span className="mono truncate" title={name}>
        {name}
      </span>
      {duration !== undefined && <span className="caption">{duration}ms</span>}
      <Note text={summarizeArgs(args)} />
      {status === 'error' && <Note text={result} failed />}
    </div>
  );
}

/** A result may be megabytes long, and the browser would lay out all that the ellipsis hides. */
const NOTE_CHARS = 400;

/**
 * Callers pass their text unchecked: a missing or empty one draws no element.
 */
function Note({ text, failed }: { text?: string; failed?: boolean }) {
  if (!text) return null;
  return (
    <p className={`caption truncate toned ${styles.note}`} data-tone={failed ? 'error' : 'muted'}>
      {capText(text, NOTE_CHARS)}
    </p>
  );
}
