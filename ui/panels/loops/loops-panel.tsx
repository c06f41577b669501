/*
 * Shows the loops of the store as cards, whose buttons call the store's actions. The panel
 * refreshes the store on mount and again at loop events, and the cards are drawn from what the
 * store then holds. The panel itself keeps only which backlog is open, one at a time, and the task
 * being typed.
 */
import { Repeat } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { Loop, LoopStatus } from '#bridge';
import { Badge, Button, Card, StateLine, type Tone, useNow } from '#ui/kit';
import { useLoopsStore } from '#ui/state';
import { BodyScroller } from '../tool-panel/body';
import { Backlog } from './backlog';
import styles from './loops.module.css';
import { progressText } from './progress-text';

/**
 * The Record type demands an entry for each status, so a new LoopStatus does not compile until it
 * has a tone here.
 */
const STATUS_TONE: Record<LoopStatus, Tone> = {
  running: 'accent',
  paused: 'warning',
  stopped: 'muted',
  done: 'muted',
  error: 'error',
};

export function LoopsPanel() {
  const { loops, error, refresh } = useLoopsStore();
  const [expandedId, setExpandedId] = useState<string>();
  // One draft serves all the cards: text typed in the backlog of one loop is still there when
  // another's is opened.
  const [taskDraft, setTaskDraft] = useState('');

  useEffect(() => {
    void refresh();
    // What onLoopEvent returns becomes the effect's cleanup, so the subscription ends with the
    // panel.
    return window.api.loops.onLoopEvent(() => void refresh());
  }, [refresh]);

  // An error takes over the panel only when there is nothing to list. Loops that the store still
  // holds stay in view.
  if (loops.length === 0 && error) {
    return (
      <StateLine fill state="error" onRetry={refresh}>
        {error}
      </StateLine>
    );
  }
  if (loops.length === 0) {
    return (
      <StateLine fill icon={Repeat}>
        No loops yet. Start one with <code>/loop &lt;task&gt;</code> — enable loops in Settings&nbsp;→&nbsp;Loops first.
      </StateLine>
    );
  }
  return (
    <BodyScroller>
      {loops.map((loop) => {
        const expanded = loop.id === expandedId;
        return (
          <LoopCard key={loop.id} loop={loop} onToggle={() => setExpandedId(expanded ? undefined : loop.id)}>
            {expanded && <Backlog loopId={loop.id} draft={taskDraft} setDraft={setTaskDraft} />}
          </LoopCard>
        );
      })}
    </BodyScroller>
  );
}

interface LoopCardProps {
  loop: Loop;
  onToggle(): void;
  /** The backlog, while it is open. */
  children: ReactNode;
}

/**
 * The status decides the buttons: a running loop can be paused or stopped, a paused one resumed or
 * stopped, and a stopped or done one resumed. One in error gets none of these, only the backlog
 * and Delete, which do not depend on the status.
 */
function LoopCard({ loop, onToggle, children: backlog }: LoopCardProps) {
  const { id, status, mode, instruction, stopReason } = loop;
  const { pause, resume, stop, remove } = useLoopsStore.getState();
  const running = status === 'running';
  // progressText needs the time only for the countdown of a running loop, so the clock is asked
  // for only then.
  const now = useNow(1000, running);
  return (
    <Card as="article" className="stack">
      <div className="inline wrap">
        <Badge tone={STATUS_TONE[status]} className={styles.status}>
          {status}
        </Badge>
        <span className="hint">{mode.replace('_', '-')}</span>
        <span className="caption push">{progressText(loop, now)}</span>
      </div>
      {instruction && (
        <p className="truncate" title={instruction}>
          {instruction}
        </p>
      )}
      {stopReason && <p className="hint break">stopped: {stopReason}</p>}
      <div className="inline wrap" data-gap="6">
        {status !== 'error' && (
          <Button variant="secondary" size="sm" onClick={() => (running ? pause(id) : resume(id))}>
            {running ? 'Pause' : 'Resume'}
          </Button>
        )}
        {(running || status === 'paused') && (
          <Button variant="secondary" size="sm" onClick={() => stop(id)}>
            Stop
          </Button>
        )}
        <Button variant="secondary" size="sm" aria-expanded={Boolean(backlog)} onClick={onToggle}>
          {backlog ? 'Hide' : 'Backlog'}
        </Button>
        <Button variant="danger" size="sm" className="push" onClick={() => remove(id)}>
          Delete
        </Button>
      </div>
      {backlog}
    </Card>
  );
}
