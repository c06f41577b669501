// The row that opens a call's card or a group of calls, and the marks in it.

import { Ban, Check, X } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ToolRisk } from '#bridge';
import { Badge, Caret, Icon, ListRow, Spinner, StatusDot } from '#ui/kit';
import { RISK_COLOR, type ToolCallCard, type ToolCallStatus } from '#ui/state';
import styles from './activity.module.css';

/**
 * A Map finds only the entries put into it, whereas a plain object would also answer to inherited
 * names such as 'constructor'. A server without a letter gets the first letter of the tool's name,
 * or 'T' if that name is empty.
 */
const SERVER_LETTER = new Map(Object.entries({ gmail: 'M', drive: 'D', chrome: 'C', internal: 'L' }));
/**
 * Risks beyond the first three are dropped without a sign that there were more.
 */
const RISK_BADGE_CAP = 3;

/**
 * A risk without a hint still gets its badge, just with no title on it.
 */
const RISK_HINT: Partial<Record<ToolRisk, string>> = {
  read: 'Reads files or data',
  write: 'Modifies files or state',
  network: 'Makes a network request',
  destructive: 'Could be destructive',
  secret: 'Touches secrets or credentials',
};

/**
 * Keyed by every status, so a new one fails to compile until it has a mark. The labels give each
 * mark a name that does not depend on colour.
 */
export const STATUS_MARKS: Record<ToolCallStatus, ReactNode> = {
  pending: <Spinner label="pending" />,
  running: <StatusDot tone="accent" pulse label="running" />,
  success: <Icon icon={Check} size="sm" tone="success" label="success" />,
  error: <Icon icon={X} size="sm" tone="error" label="error" />,
  denied: <Icon icon={Ban} size="sm" tone="muted" label="denied" />,
  unknown: (
    <span className="hint" role="img" aria-label="outcome unavailable" title="Outcome unavailable">
      ?
    </span>
  ),
};

interface CallHeaderProps {
  call: ToolCallCard;
  /** Follows the tool's name. */
  note?: string;
  summary?: string;
  /**
   * The risk itself is the React key of its badge, so the list must hold no duplicates.
   */
  risks?: ToolRisk[];
  elapsed: ReactNode;
  mark: ReactNode;
  open: boolean;
  /**
   * Receives the state that is wanted, not the present one: a click on an open row passes false.
   */
  onToggle(open: boolean): void;
}

/**
 * Holds no state: the caller owns open and must change it in onToggle, or the row stays as it is.
 * An empty title gives way to the tool's name, and the server is named only when it is not
 * 'internal'.
 */
export function CallHeader({ call, note, summary, risks, elapsed, mark, open, onToggle }: CallHeaderProps) {
  const { serverId, toolName, title } = call;
  return (
    <ListRow
      aria-expanded={open}
      onClick={() => onToggle(!open)}
      leading={<Badge square="sm">{SERVER_LETTER.get(serverId) ?? (toolName.charAt(0).toUpperCase() || 'T')}</Badge>}
      label={title || toolName}
      detail={summary && <code className={styles.summary}>{summary}</code>}
      trailing={
        <>
          {serverId !== 'internal' && <span className={`caption truncate ${styles.server}`}>· {serverId}</span>}
          {note && <span className={`caption ${styles.fixed}`}>· {note}</span>}
          <span className={`inline push ${styles.fixed}`} data-gap="6">
            {risks?.slice(0, RISK_BADGE_CAP).map((risk) => (
              <Badge
                key={risk}
                title={RISK_HINT[risk]}
                tone={RISK_COLOR[risk]}
                variant={RISK_COLOR[risk] ? undefined : 'outline'}
              >
                {risk}
              </Badge>
            ))}
            <span className={`caption ${styles.elapsed}`}>{elapsed}</span>
            <span className={styles.mark}>{mark}</span>
            <Caret up={open} />
          </span>
        </>
      }
    />
  );
}
