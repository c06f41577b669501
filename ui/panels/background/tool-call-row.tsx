/*
 * Draws one tool call as a row that opens to its arguments and result. The parent decides whether
 * it is open: it passes the flag and gets the click. The status picks the dot and the failure
 * tone, and steps in as text for an ended call without a recorded duration.
 */
import { collapsedSummary, formatCallElapsed } from '#ui/composer';
import { Caret, ListRow, Pre, StatusDot, type Tone, ToolArguments } from '#ui/kit';
import { isUnderWay, type ToolCallCard, type ToolCallStatus } from '#ui/state';
import styles from './background.module.css';

/**
 * 'denied' has no entry, so such a call gets a dot without a tone.
 */
const DOT_TONE: Partial<Record<ToolCallStatus, Tone>> = {
  pending: 'accent',
  running: 'accent',
  success: 'success',
  error: 'error',
};

/**
 * Doubles as the test for failure: a status listed here opens the result block even when the
 * result is empty, which is where a denied call says "Denied by user."
 */
const FAILURE_TONE: Partial<Record<ToolCallStatus, Tone>> = { error: 'error', denied: 'muted' };

interface ToolCallRowProps {
  call: ToolCallCard;
  expanded: boolean;
  onToggle(): void;
}

export function ToolCallRow({ call, expanded, onToggle }: ToolCallRowProps) {
  const { title, toolName, args, status, result } = call;
  const failure = FAILURE_TONE[status];
  return (
    <div className={styles.call} data-status={status} data-tone={failure}>
      <ListRow
        label={title || toolName}
        detail={<code className={styles.summary}>{collapsedSummary(args)}</code>}
        leading={<StatusDot tone={DOT_TONE[status]} />}
        trailing={
          <span className={`inline caption push ${styles.fixed}`}>
            {elapsedText(call)}
            <Caret up={expanded} />
          </span>
        }
        aria-expanded={expanded}
        onClick={onToggle}
      />
      {expanded && (
        <div className={`stack ${styles.details}`} data-gap="4">
          <h3 className="caption">Arguments</h3>
          <ToolArguments args={args} />
          {(result || failure) && (
            <>
              <h3 className="caption">Result</h3>
              <Pre className={styles.result} data-tone={failure}>
                {result || (status === 'denied' ? 'Denied by user.' : '')}
              </Pre>
            </>
          )}
        </div>
      )}
    </div>
  );
}

function elapsedText(call: ToolCallCard): string {
  const { duration, startedAt, status } = call;
  // Compared with undefined, so a recorded duration of 0 is still formatted.
  if (duration !== undefined) return formatCallElapsed(duration);
  // A call of last week that never ended has not been running since.
  if (startedAt === undefined || !isUnderWay(call)) return status;
  // Clamped at zero in case the clock stands before the start time. 4,600 ms after the start gives
  // "5s".
  return `${Math.max(0, Math.round((Date.now() - startedAt) / 1000))}s`;
}
