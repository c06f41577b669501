// When a loop ends, when it fires next and what it tells the model, without storage or clock.

import type { Loop, LoopBacklogItem } from '#bridge';
import { cutText } from '#services/base';

const DEFAULT_INTERVAL_SECONDS = 300;
const LEDGER_RESULT_MAX_CHARS = 240;

const CLOSING = 'Complete this task, then call loop_complete_task with a one-line outcome.';
const AUTONOMOUS_CLOSING =
  'If you discover follow-up work, add it with loop_enqueue. When nothing worthwhile remains, call loop_control with action "mission_complete".';

interface Ledger {
  iteration: number;
  /** Pending items, without the current one. */
  remaining: number;
  /** Last finished first. */
  completed: Pick<LoopBacklogItem, 'task' | 'result'>[];
}

/** The stop reason of the first ceiling that the loop has reached, if any. */
export function checkCeilings(loop: Loop): string | undefined {
  const reached = (used: number, ceiling: number | null) => ceiling !== null && ceiling > 0 && used >= ceiling;
  if (reached(loop.iteration, loop.maxIterations)) return 'max-iterations';
  if (reached(loop.activeMs, loop.maxWallclockMs)) return 'max-wallclock';
  if (reached(loop.tokensUsed, loop.tokenBudget)) return 'token-budget';
  return undefined;
}

export function computeNextFire({ mode, intervalSeconds }: Loop, now: number, minIntervalSeconds: number): number {
  const wanted = mode === 'autonomous' ? 0 : (intervalSeconds ?? DEFAULT_INTERVAL_SECONDS);
  return now + Math.round(Math.max(minIntervalSeconds, wanted) * 1000);
}

export function buildIterationPrompt(loop: Loop, task: string, { iteration, remaining, completed }: Ledger): string {
  const done = completed.map(
    (item) => `- ${item.task} → ${cutText(item.result?.trim() || '(done)', LEDGER_RESULT_MAX_CHARS)}`,
  );
  const blocks = [
    loop.instruction?.trim(),
    `Loop iteration ${iteration}. ${remaining} task(s) remain in the backlog after this one.`,
    done.length > 0 && ['Already done (do NOT repeat):', ...done].join('\n'),
    `Current task:\n${task}`,
    loop.mode === 'autonomous' ? `${CLOSING} ${AUTONOMOUS_CLOSING}` : CLOSING,
  ];
  return blocks.filter(Boolean).join('\n\n');
}
