/*
 * Draws one activity event as a list item with a severity dot, a type label and a time of day. The
 * subtitle and the shortened run and tool ids get lines of their own, left out when there is
 * nothing to show; the tool id appears only beside a run id.
 */
import type { EventRecord, EventSeverity } from '#bridge';
import { StatusDot, type Tone } from '#ui/kit';
import styles from './activity.module.css';
import { eventTypeLabel } from './event-labels';
import { eventSubtitle } from './event-subtitle';

/**
 * The row falls back to `info` when a severity has no entry here, so an unexpected value still
 * gets a dot.
 */
const SEVERITY_STYLES: Record<EventSeverity, { tone: Tone; label: string }> = {
  error: { tone: 'error', label: 'Error' },
  warning: { tone: 'warning', label: 'Warning' },
  info: { tone: 'muted', label: 'Info' },
};

/**
 * With `h23` midnight reads 00, not 24.
 */
const TIME_OF_DAY = new Intl.DateTimeFormat('en-US', { timeStyle: 'medium', hourCycle: 'h23' });

export function EventRow({ event }: { event: EventRecord }) {
  const { type, severity, createdAt, correlationId, toolCallId } = event;
  const subtitle = eventSubtitle(event);
  return (
    <li className={styles.event}>
      <StatusDot {...(SEVERITY_STYLES[severity] ?? SEVERITY_STYLES.info)} />
      <span className="label truncate">{eventTypeLabel(type)}</span>
      <span className="caption">{formatEventTime(createdAt)}</span>
      {subtitle && (
        <p className="hint truncate" title={subtitle}>
          {subtitle}
        </p>
      )}
      {correlationId && (
        <p className="caption mono truncate" title={correlationId}>
          run {correlationId.slice(0, 8)}
          {toolCallId && ` · tool ${toolCallId.slice(0, 8)}`}
        </p>
      )}
    </li>
  );
}

function formatEventTime(at: number): string {
  const date = new Date(at);
  // `format` throws a RangeError on an invalid date, so that case must be caught first.
  return Number.isNaN(date.getTime()) ? '—' : TIME_OF_DAY.format(date);
}
