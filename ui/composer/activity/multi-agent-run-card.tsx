/*
 * Draws a multi-agent call as one row that opens onto a row for each agent. The call's result is
 * read into rows by agentRunOf, and the run's own mark is then worked out from the call and those
 * rows together. Open states live in the components, so they are lost when a card or row is
 * unmounted.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import { counted, ListRow, Pre, StatusDot } from '#ui/kit';
import { isUnderWay, type ToolCallCard } from '#ui/state';
import styles from './activity.module.css';
import { formatCallElapsed } from './call-texts';
import { type AgentRunRow, agentRunOf } from './results';

type Status = AgentRunRow['status'];

const DOTS: Record<Status, ReactNode> = {
  running: <StatusDot tone="accent" pulse label="running" />,
  pending: <StatusDot tone="accent" pulse label="pending" />,
  done: <StatusDot tone="success" label="done" />,
  error: <StatusDot tone="error" label="error" />,
};

export function MultiAgentRunCard({ call }: { call: ToolCallCard }) {
  const [open, setOpen] = useState(true);
  // A missing total becomes 0, which hides the time.
  const { rows, totalElapsedMs = 0, synthesisNotes } = useMemo(() => agentRunOf(call, isUnderWay(call)), [call]);
  return (
    <div className={styles.entry} data-tool-call-id={call.callId} data-tool-outcome={call.status}>
      <ListRow
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        icon={open ? ChevronDown : ChevronRight}
        leading={DOTS[runStatus(call, rows)]}
        label="Multi-agent run"
        trailing={
          <>
            <span className="caption">· {counted(rows.length, 'agent')}</span>
            {totalElapsedMs > 0 && <span className="caption push">{formatCallElapsed(totalElapsedMs)}</span>}
          </>
        }
      />
      {open && (
        <div className={styles.members}>
          {synthesisNotes && <p className={`hint break ${styles.aside}`}>{synthesisNotes}</p>}
          {rows.map((row) => (
            <AgentRow key={row.id} row={row} />
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * The order decides: a call under way reads as running even if a row has failed, and one failed
 * agent among three makes the whole run an error. A finished call whose result holds no list of
 * results keeps its tasks as pending rows, so it reads as pending and not as done.
 */
function runStatus(call: ToolCallCard, rows: AgentRunRow[]): Status {
  if (isUnderWay(call)) return 'running';
  // A call that was refused may have no rows, and must not pass for one whose agents are all done.
  if (call.status === 'denied' || [call, ...rows].some(({ status }) => status === 'error')) return 'error';
  return rows.every(({ status }) => status === 'done') ? 'done' : 'pending';
}

function AgentRow({ row: { role, status, elapsedMs, tokensEstimate = 0, text } }: { row: AgentRunRow }) {
  const tone = status === 'error' ? 'error' : undefined;
  // The status is read only when the row mounts. That is enough, because a row's id changes from
  // 'pending-1' to 'ended-1' when the result arrives; the new key mounts a new row, and a failed
  // one starts open.
  const [open, setOpen] = useState(status === 'error');
  return (
    <div className={styles.entry} data-tone={tone}>
      <ListRow
        size="sm"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        icon={open ? ChevronDown : ChevronRight}
        leading={DOTS[status]}
        label={role.toUpperCase()}
        trailing={
          <span className={`caption inline push ${styles.fixed}`}>
            {elapsedMs !== undefined && <span>{formatCallElapsed(elapsedMs)}</span>}
            {tokensEstimate > 0 && <span>≈{tokensEstimate}t</span>}
          </span>
        }
      />
      {open && (
        <div className={styles.details}>
          {text ? <Pre data-tone={tone}>{text}</Pre> : <i className="hint">(no output)</i>}
        </div>
      )}
    </div>
  );
}
