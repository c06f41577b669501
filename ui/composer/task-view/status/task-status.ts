/*
 * Reduces what is known about a task to one label and one tone. The checks in currentTaskStatus
 * run from most to least pressing and the first match wins, so their order is the rule to
 * preserve. It reads no store, and the result depends on its arguments alone.
 */
import type { TurnOutcome } from '#bridge';
import type { Tone } from '#ui/kit';
import type { ConversationFollowUpState, RunPhase } from '#ui/state';

interface TaskStatus {
  label: string;
  tone: Tone;
}

const READY: TaskStatus = { label: 'Ready', tone: 'muted' };

const PHASES: Record<RunPhase, string> = {
  understanding: 'Reading your message',
  gathering_context: 'Reading project',
  acting: 'Working',
  verifying: 'Checking results',
};

const OUTCOMES: Record<TurnOutcome['status'], TaskStatus> = {
  completed: { label: 'Completed', tone: 'success' },
  failed: { label: 'Failed', tone: 'error' },
  cancelled: { label: 'Cancelled', tone: 'muted' },
  interrupted: { label: 'Interrupted', tone: 'warning' },
  recovered: { label: 'Recovered after interruption', tone: 'warning' },
};

export function currentTaskStatus(facts: {
  owner: string | null;
  state?: ConversationFollowUpState;
  sending: boolean;
  phase: RunPhase | null;
  approvalCount: number;
}): TaskStatus {
  const { owner, state, sending, phase, approvalCount } = facts;
  if (!owner) return READY;
  if (approvalCount > 0) {
    return { label: `Waiting for approval${approvalCount > 1 ? ` (${approvalCount})` : ''}`, tone: 'warning' };
  }
  if (state?.hydrationError) return { label: 'Status unavailable', tone: 'error' };
  if (state?.orphaned) return { label: 'Interrupted work needs recovery', tone: 'warning' };
  // A turn that is active without a known phase reads as Working.
  if (state?.activeTurn) return { label: PHASES[phase ?? 'acting'], tone: 'accent' };
  if (sending) return { label: 'Starting turn', tone: 'accent' };
  // Must precede the outcome checks, or a task whose state has not been observed yet would pass
  // for Ready.
  if (!state?.observedAt) return { label: 'Loading status', tone: 'muted' };
  if (!state.lastOutcome) return READY;
  // Outranks the outcome itself: a completed turn that was not saved shows as an error, not as
  // Completed.
  if (!state.lastOutcome.persisted) return { label: 'Turn ended; saving failed', tone: 'error' };
  return OUTCOMES[state.lastOutcome.status];
}
