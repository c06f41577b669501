/*
 * Draws the research run of one conversation as a compact card, for as long as the store holds a
 * record of it. The record's snapshot supplies the stage, counters, error and elapsed time, while
 * its terminalAt tells a running card from an ended one. Once terminalAt is set, an effect clears
 * the record after a delay, and the card goes with it.
 */
import { useEffect, useState } from 'react';
import { Button, Card, classes, StatusDot } from '#ui/kit';
import { request, useResearchRunsStore } from '#ui/state';
import styles from './notices.module.css';
import { countersText, fmtElapsed, STAGE_LABELS } from './research-texts';

const TERMINAL_DISPLAY_MS = 3000;

/** The task's research run, at the top of the transcript while it runs and for a moment after. */
export function DeepResearchBanner({ conversationId }: { conversationId: string }) {
  const record = useResearchRunsStore((runs) => runs.byConversation[conversationId]);
  const terminalAt = record?.terminalAt;

  useEffect(() => {
    // The countdown starts only when the run has ended. Unmounting stops it and leaves the record
    // in the store, so a later mount shows the card again for the full delay.
    if (!terminalAt) return;
    const { clearForConversation } = useResearchRunsStore.getState();
    const timer = setTimeout(() => clearForConversation(conversationId), TERMINAL_DISPLAY_MS);
    return () => clearTimeout(timer);
  }, [terminalAt, conversationId]);

  if (!record) return null;
  const run = record.snapshot;
  const failed = run.stage === 'failed' || run.stage === 'cancelled';
  // The failed test comes first: a cancelled run that also has terminalAt is an error, not a
  // success.
  const tone = failed ? 'error' : terminalAt ? 'success' : 'accent';
  return (
    <Card density="compact" tone={tone} className={classes('inline wrap', styles.research)}>
      <StatusDot tone={tone} pulse={!terminalAt} />
      <span className="label" role="status">
        {STAGE_LABELS[run.stage]}
      </span>
      <span className="hint">{countersText(run)}</span>
      {run.error && (
        <span className={classes('break', styles.error)} data-tone="error">
          {run.error}
        </span>
      )}
      <span className="caption push">{fmtElapsed(run.elapsedMs)}</span>
      {!terminalAt && <CancelButton runId={run.runId} />}
    </Card>
  );
}

/** The run's own snapshots show what came of it. */
function CancelButton({ runId }: { runId: string }) {
  const [cancelling, setCancelling] = useState(false);

  async function cancel() {
    setCancelling(true);
    await request(window.api.research.cancel(runId));
    setCancelling(false);
  }

  return (
    <Button variant="secondary" size="sm" busy={cancelling} onClick={cancel}>
      {cancelling ? 'Cancelling…' : 'Cancel'}
    </Button>
  );
}
