/*
 * Draws one tool call as a header line that unfolds into its arguments and result. The open state
 * belongs to the caller: the card reads it by call id, falls back to a default drawn from the
 * call's outcome, and reports each toggle back. The details pick a view for the result: a patch
 * card, a list of found tools, or plain text.
 */
import { useMemo } from 'react';
import { cutText } from '#bridge';
import { Badge, Pre, type Tone, ToolArguments, useNow } from '#ui/kit';
import { isUnderWay, type ToolCallCard, type ToolCallStatus } from '#ui/state';
import styles from './activity.module.css';
import { CallHeader, STATUS_MARKS } from './call-header';
import { collapsedSummary, formatCallElapsed } from './call-texts';
import type { Expansions } from './grouping';
import { PrPatchCard } from './pr-patch-card';
import { isLongResult, isPatchCall, parseToolSearchMatches, type ToolSearchView } from './results';

const RAW_SUMMARY_CAP = 140;
const TICK_MS = 500;
/**
 * A status with an entry here counts as a failure: its details show a result section and a badge
 * even when the result is empty.
 */
const FAILURE_TONE: Partial<Record<ToolCallStatus, Tone>> = { error: 'error', denied: 'muted' };

type CallProps = { call: ToolCallCard };

export function ToolUseCard({ call, expansions, onExpansionChange }: CallProps & Expansions) {
  const { callId, status, args, rawArguments } = call;
  // A stored false counts as an answer too, so a failed card that the user has closed stays
  // closed.
  const open = expansions.get(callId) ?? opensByItself(call);
  // Raw arguments win over the parsed ones, here as in the details, so the header and the body
  // describe the same input.
  const summary = useMemo(
    () => (rawArguments ? cutText(rawArguments, RAW_SUMMARY_CAP) : collapsedSummary(args)),
    [args, rawArguments],
  );
  return (
    <div
      className={styles.entry}
      data-tone={FAILURE_TONE[status]}
      data-tool-call-id={callId}
      data-tool-outcome={status}
    >
      <CallHeader
        call={call}
        summary={summary}
        risks={call.risks}
        elapsed={<Elapsed call={call} />}
        mark={STATUS_MARKS[status]}
        open={open}
        onToggle={(next) => onExpansionChange(callId, next)}
      />
      {open && <CallDetails call={call} />}
    </div>
  );
}

/**
 * Without a choice by the user, errors are open, and so are successes that deserve a look:
 * destructive calls, patches and tool searches. Calls that are running, denied or unknown stay
 * closed.
 */
function opensByItself(call: ToolCallCard): boolean {
  if (call.status !== 'success') return call.status === 'error';
  return call.risks?.includes('destructive') || isPatchCall(call) || call.toolName === 'tool_search';
}

/**
 * A component of its own, so that the ticking clock renders only this text again and not the whole
 * card.
 */
function Elapsed({ call }: CallProps) {
  const { startedAt, duration } = call;
  const now = useNow(TICK_MS, isUnderWay(call));
  // A call started at 1000 and seen at 3500 has run for 2500 ms. Without a start time there is
  // nothing to subtract from, so dots stand in.
  if (isUnderWay(call)) return startedAt === undefined ? '…' : formatCallElapsed(now - startedAt);
  return duration === undefined ? null : formatCallElapsed(duration);
}

function CallDetails({ call }: CallProps) {
  const { status, args, rawArguments, result, resultIsPreview } = call;
  // Undefined unless the call failed; then an empty result gets no section at all.
  const failure = FAILURE_TONE[status];
  return (
    <div className={`stack ${styles.details}`} data-gap="6">
      <h3 className="caption">Arguments</h3>
      {rawArguments ? <Pre maxHeight={200}>{rawArguments}</Pre> : <ToolArguments args={args} />}
      {status === 'unknown' && (
        <p className="hint">The stored outcome is unavailable; this is not a success receipt.</p>
      )}
      {resultIsPreview && <p className="hint">Stored preview only. The full result is not available in this record.</p>}
      {(result || failure) && (
        <>
          <h3 className="caption inline">Result {failure && <Badge tone={failure}>{status}</Badge>}</h3>
          <CallResult call={call} />
        </>
      )}
      {result && !resultIsPreview && isLongResult(result) && (
        <p className="caption">showing full result (collapsed preview was truncated)</p>
      )}
    </div>
  );
}

function CallResult({ call }: CallProps) {
  const { toolName, status, result } = call;
  if (isPatchCall(call)) return <PrPatchCard call={call} />;
  // When the parser finds nothing it can use, the result falls through to plain text.
  const matches = toolName === 'tool_search' && parseToolSearchMatches(result);
  if (matches) return <ToolSearchMatches {...matches} />;
  return <Pre data-tone={FAILURE_TONE[status]}>{result || (status === 'denied' ? 'Denied by user.' : '')}</Pre>;
}

function ToolSearchMatches({ query, names, error }: ToolSearchView) {
  return (
    <div className="stack break" data-gap="4">
      {query && <p className="hint">query: {query}</p>}
      {error && (
        <p className="toned" data-tone="error">
          {error}
        </p>
      )}
      {names.length === 0 && !error && <p className="hint">No matching tools</p>}
      {names.length > 0 && (
        <ul className={styles.names}>
          {names.map((name) => (
            <li key={name}>
              <code>{name}</code>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
