/*
 * Shows one goal with its status, its use of tokens and time, and the buttons that move it on. The
 * lifecycle status picks the offered moves from a table, and a click sends the matching transition
 * to the back end. No status is kept locally: the parent's reload brings the changed goal back in
 * as a prop.
 */
import type { Goal, GoalAction, GoalLifecycleStatus } from '#bridge';
import { Badge, Button, Progress, type Tone } from '#ui/kit';
import { goalDisplayState } from '../automations/run-state';
import { useAction } from '../controls';

interface Move {
  action: GoalAction;
  label: string;
  tone?: Tone;
}

/**
 * Shared by the statuses that are not final. They follow the one move that differs, so they keep
 * the second and third place when the status changes.
 */
const ENDINGS: Move[] = [
  { action: 'complete', label: 'Complete', tone: 'success' },
  { action: 'abort', label: 'Abort', tone: 'error' },
];

/**
 * The first entry is the move that carries the goal on or pauses it. Final statuses have an empty
 * list, which removes the row of buttons. A new lifecycle status will not compile without an
 * entry.
 */
const MOVES: Record<GoalLifecycleStatus, Move[]> = {
  open: [{ action: 'start', label: 'Start' }, ...ENDINGS],
  active: [{ action: 'pause', label: 'Pause' }, ...ENDINGS],
  paused: [{ action: 'resume', label: 'Resume' }, ...ENDINGS],
  blocked: [{ action: 'resume', label: 'Resume' }, ...ENDINGS],
  completed: [],
  aborted: [],
};

interface GoalRowProps {
  conversationId: string;
  goal: Goal;
  reload(): Promise<void>;
}

export function GoalRow({ conversationId, goal, reload }: GoalRowProps) {
  const { send, button } = useAction();
  // The two percentages are null when there is no bar to draw. They are compared with null below,
  // because 0 percent must still show an empty bar.
  const { elapsedMs, tokenPercent, timePercent, statusDetail } = goalDisplayState(goal);
  const moves = MOVES[goal.lifecycleStatus];

  // Only aborting asks for confirmation; the other moves are sent at once. The action also serves
  // as the key under which its button is looked up.
  const move = (action: GoalAction) =>
    send(action, {
      confirm: action === 'abort' ? `Abort goal "${goal.title}"?` : undefined,
      // Spreading false adds no property, so the completion text travels with "complete" alone.
      request: () =>
        window.api.plan.goalTransition(conversationId, {
          goalId: goal.id,
          action,
          reason: `${action} requested from Plans & goals settings`,
          ...(action === 'complete' && { completion: 'Completed by user from Plans & goals settings' }),
        }),
      failure: `Goal ${action} failed`,
      after: reload,
    });

  return (
    <div className="stack" data-gap="6">
      <div className="inline">
        <span className="grow break">
          <span className="label">{goal.title}</span>
          {goal.dueDate && <span className="hint"> · due {goal.dueDate}</span>}
        </span>
        <Badge>{goal.lifecycleStatus}</Badge>
      </div>
      {statusDetail && <p className="hint break">{statusDetail}</p>}
      <div className="inline wrap caption" data-gap="12">
        <span>Tokens: {formatBudget(goal.tokenUsed, goal.tokenBudget, 'tokens')}</span>
        <span>Time: {formatBudget(seconds(elapsedMs), goal.timeBudgetMs && seconds(goal.timeBudgetMs), 'sec')}</span>
      </div>
      {(tokenPercent !== null || timePercent !== null) && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the controls of a form.
        <div role="group" aria-label="Goal budget progress" className="stack" data-gap="4">
          {tokenPercent !== null && <Progress label="Tokens" percent={tokenPercent} />}
          {timePercent !== null && <Progress label="Time" percent={timePercent} tone="warning" />}
        </div>
      )}
      {goal.loopId && (
        <p className="caption">
          Loop {goal.loopId.slice(0, 8)}… · max {goal.loopMaxIterations ?? '∞'} iterations
        </p>
      )}
      {moves.length > 0 && (
        <div className="inline">
          {/* Keyed by place, so that the focus stays when "Start" turns into "Pause". */}
          {moves.map(({ action, label, tone }, place) => (
            <Button
              key={place}
              size="sm"
              variant="secondary"
              tone={tone}
              aria-label={`${label}, ${goal.title}`}
              {...button(action)}
              onClick={() => move(action)}
            >
              {label}
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * Rounds to whole seconds: 90,000 ms gives 90, and 1,499 ms gives 1.
 */
function seconds(ms: number): number {
  return Math.round(ms / 1000);
}

/**
 * A null budget means no limit and leaves out the second number: 0 used of 500 gives "0 / 500
 * tokens", without a budget "0 tokens". The caller guards the time budget with && so that null
 * arrives here as null and is not rounded to 0.
 */
function formatBudget(used: number, budget: number | null, unit: string): string {
  return `${used.toLocaleString()}${budget === null ? '' : ` / ${budget.toLocaleString()}`} ${unit}`;
}
