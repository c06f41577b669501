/*
 * Splits the active task's follow-ups by status into three groups and shows them in a fixed order:
 * accepted steers, the queue, then drafts. A follow-up changes groups as its status in the store
 * changes. Queue cards are handed their place and a shared move function, which sends the new
 * order to the store; drafts get no place, which makes their cards offer a retry instead.
 */
import { CornerDownRight } from 'lucide-react';
import { useState } from 'react';
import type { FollowUp } from '#bridge';
import { Card, Icon } from '#ui/kit';
import { followUpText, moveQueuedFollowUp, useChatStore } from '#ui/state';
import { isDraft } from './edits';
import { FollowUpCard, succeeds } from './follow-up-card';
import styles from './follow-ups.module.css';
import { attachmentLabel, shownText } from './labels';

/** The selected task's follow-ups that have not arrived: steers on their way, the queue, and drafts that came back. */
export function FollowUpQueue() {
  const followUps = useChatStore((state) => state.followUps);
  // A move sends the whole order. A second one before the list is read again would undo the first.
  const [moving, setMoving] = useState(false);

  // A queued follow-up that was sent now belongs here as well once it is accepted, whatever its
  // delivery mode.
  const steers = followUps.filter(({ status }) => status === 'accepted');
  const drafts = followUps.filter(isDraft);
  // The filter makes a new array, so sorting does not disturb the one in the store. A missing
  // position counts as 0 and comes first, and equal positions keep their order.
  const queued = followUps
    .filter(({ deliveryMode, status }) => deliveryMode === 'queue' && status === 'queued')
    .sort((a, b) => (a.position ?? 0) - (b.position ?? 0));
  if (steers.length + queued.length + drafts.length === 0) return null;

  async function move(id: string, direction: -1 | 1): Promise<void> {
    // During a move the arrows are only marked as disabled and still react to clicks, so the
    // second move has to be stopped here.
    if (moving) return;
    setMoving(true);
    await succeeds(useChatStore.getState().reorderQueuedFollowUps(moveQueuedFollowUp(queued, id, direction)));
    setMoving(false);
  }

  return (
    <section className={styles.queue} aria-label="Follow-up Queue">
      {steers.map((followUp) => (
        <PendingSteerCard key={followUp.id} followUp={followUp} />
      ))}
      {queued.map((followUp, index) => (
        <FollowUpCard key={followUp.id} followUp={followUp} place={{ index, count: queued.length, moving, move }} />
      ))}
      {drafts.map((followUp) => (
        <FollowUpCard key={followUp.id} followUp={followUp} />
      ))}
    </section>
  );
}

function PendingSteerCard({ followUp }: { followUp: FollowUp }) {
  // Without text, shownText already falls back to the attachment label, and showing it here too
  // would say it twice.
  const attachments = followUpText(followUp.input) && attachmentLabel(followUp);
  return (
    <Card
      as="article"
      density="compact"
      className={`inline ${styles.steer}`}
      aria-label="Steering follow-up pending delivery"
      title="Steering accepted; waiting for the next safe model boundary"
      data-status={followUp.status}
    >
      <Icon icon={CornerDownRight} size="sm" tone="accent" />
      <span className="truncate">{shownText(followUp)}</span>
      {attachments && <span className="hint">· {attachments}</span>}
      <span className="hint push">↪ {followUp.deliveryMode === 'queue' ? 'Send now' : 'Steer'}</span>
    </Card>
  );
}
