/*
 * Turns follow-up records into short display rows, choosing a label by delivery mode and status.
 */
import type { FollowUp, FollowUpStatus } from '#bridge';
import { counted } from '#ui/kit';

export interface FollowUpActivityItem {
  id: string;
  status: FollowUpStatus;
  label: string;
  detail: string;
}

const FOLLOW_UP_ACTIVITY_CAP = 20;

const STEER_STATUS_LABELS: Record<FollowUpStatus, string> = {
  accepted: 'Steering accepted',
  queued: 'Follow-up queued',
  delivered: 'Steering delivered',
  rejected: 'Steering rejected',
  cancelled: 'Follow-up cancelled',
  recovered: 'Follow-up recovered',
  deleted: 'Follow-up deleted',
};

/**
 * The spread must come first, so that the three labels below replace the steering ones; the other
 * four are shared.
 */
const QUEUE_STATUS_LABELS: Record<FollowUpStatus, string> = {
  ...STEER_STATUS_LABELS,
  accepted: 'Queued follow-up accepted',
  delivered: 'Queued follow-up delivered',
  rejected: 'Queued follow-up rejected',
};

/** The follow-ups that changed last, newest first. */
export function presentFollowUpActivity(followUps: FollowUp[]): FollowUpActivityItem[] {
  // Sorting comes before the cut, or recent changes could be lost. toSorted works on a copy, so
  // the caller's list keeps its order.
  const newest = followUps.toSorted((a, b) => b.updatedAt - a.updatedAt).slice(0, FOLLOW_UP_ACTIVITY_CAP);
  return newest.map(({ id, status, deliveryMode, input, targetAgentRunId }) => {
    // Ids are cut to eight characters: '24-abcdefgh' reads '#24-abcde'.
    const details = [`#${id.slice(0, 8)}`, counted(input.length, 'input item')];
    if (targetAgentRunId) details.push(`agent ${targetAgentRunId.slice(0, 8)}`);
    const labels = deliveryMode === 'queue' ? QUEUE_STATUS_LABELS : STEER_STATUS_LABELS;
    return { id, status, label: labels[status], detail: details.join(' · ') };
  });
}
