/*
 * Shows the stored plan steps and goals of each conversation and lets the user clear one
 * conversation or all. One load supplies the whole page; it is sorted, totalled and handed out to
 * a section per conversation. Clearing, and the moves made inside a goal row, end in the same
 * reload, so the sections and totals are refreshed together.
 */
import { GLOBAL_KEY, type PlanGoalStateEntry, type PlanStep, type PlanStepStatus } from '#bridge';
import { Button, SettingsSection, StateLine, StatusDot, type Tone } from '#ui/kit';
import { requestOrToast } from '#ui/state';
import { LoadFailure, SettingsPage, useAction, useLoaded } from '../controls';
import { GoalRow } from './goal-row';

/**
 * Both tables are keyed by the full set of step statuses, so a new status must be given a label
 * and a tone before the code compiles.
 */
const STEP_LABEL: Record<PlanStepStatus, string> = { pending: 'Pending', in_progress: 'In progress', done: 'Done' };
const STEP_DOT: Record<PlanStepStatus, Tone> = { pending: 'muted', in_progress: 'warning', done: 'success' };

const INTRODUCTION = (
  <>
    Plan checklists and goals the model creates with the <code>update_plan</code>, <code>create_goal</code>, and{' '}
    <code>update_goal</code> tools, persisted per conversation. They're cleared automatically when you delete a
    conversation; clear them manually here.
  </>
);

const loadStates = () => requestOrToast(window.api.plan.listAllState(), 'Failed to load plan/goal state');

export function PlanGoalSettings() {
  const loaded = useLoaded(loadStates);
  const action = useAction();
  // Copied first because sort works in place and would reorder the loaded data. The copy is also
  // empty while loading or after a failure, so the line "No stored plans or goals yet." tests the
  // loaded data instead and waits for a real answer.
  const states = [...(loaded.data ?? [])].sort(largestFirst);
  const stepCount = states.flatMap((state) => state.planSteps).length;
  const goalCount = states.flatMap((state) => state.goals).length;

  // Uses the key "all", the same one that the button in the page header asks for, so the two must
  // change together.
  const clearAll = () =>
    action.send('all', {
      confirm: `Clear plan and goal state for all ${states.length} conversation(s)? This cannot be undone.`,
      request: () => window.api.plan.clearAllState(),
      failure: 'Failed to clear all',
      after: loaded.reload,
    });

  return (
    <SettingsPage
      title="Plans & goals"
      description={INTRODUCTION}
      actions={
        <Button size="sm" variant="secondary" {...action.button('all', states.length > 0)} onClick={clearAll}>
          {action.anyBusy ? 'Clearing…' : 'Clear all'}
        </Button>
      }
    >
      {loaded.loading && <StateLine state="loading">Loading…</StateLine>}
      <LoadFailure of={loaded} />
      {loaded.data?.length === 0 && <StateLine>No stored plans or goals yet.</StateLine>}
      {states.length > 0 && (
        <p className="hint">
          {states.length} conversation(s) · {stepCount} plan step(s) · {goalCount} goal(s)
        </p>
      )}
      {states.map((state) => (
        <StateSection key={state.conversationId} state={state} reload={loaded.reload} />
      ))}
    </SettingsPage>
  );
}

/**
 * Conversations with the most steps and goals come first: 2 steps and 1 goal make 3 and precede a
 * single goal. For equal sizes the difference is 0, which is falsy, so the ids decide and the
 * order does not shift between reloads.
 */
function largestFirst(a: PlanGoalStateEntry, b: PlanGoalStateEntry): number {
  const size = ({ planSteps, goals }: PlanGoalStateEntry) => planSteps.length + goals.length;
  return size(b) - size(a) || a.conversationId.localeCompare(b.conversationId);
}

/**
 * The shortened id is for display only; requests and React keys use the whole one. GLOBAL_KEY
 * marks state that belongs to no conversation and is never shown as an id.
 */
function conversationLabel(key: string): string {
  return key === GLOBAL_KEY ? 'Global (no conversation)' : `Conversation ${key.slice(0, 8)}…`;
}

/**
 * The reload is the one for the whole page, since the section draws only from its prop and a
 * cleared conversation has to leave the list above it.
 */
function StateSection({ state, reload }: { state: PlanGoalStateEntry; reload(): Promise<void> }) {
  const { conversationId, planSteps, goals } = state;
  const action = useAction();
  const label = conversationLabel(conversationId);

  const clear = () =>
    action.send('clear', {
      confirm: `Clear the plan and goals for ${label}? This cannot be undone.`,
      // Clears steps and goals together; there is no separate request for either.
      request: () => window.api.plan.clearConversationState(conversationId),
      failure: 'Failed to clear',
      after: reload,
    });

  return (
    <div data-row>
      <SettingsSection
        title={label}
        description={`${planSteps.length} step(s) · ${goals.length} goal(s)`}
        actions={
          <Button size="sm" variant="secondary" aria-label={`Clear, ${label}`} busy={action.anyBusy} onClick={clear}>
            {action.anyBusy ? 'Clearing…' : 'Clear'}
          </Button>
        }
      >
        {planSteps.length > 0 && (
          <div className="stack">
            <h4 className="caption">Plan</h4>
            {planSteps.map((step, index) => (
              <PlanStepRow key={step.id} step={step} position={index + 1} />
            ))}
          </div>
        )}
        {goals.length > 0 && (
          <div className="stack" data-gap="12">
            <h4 className="caption">Goals</h4>
            {goals.map((goal) => (
              <GoalRow key={goal.id} conversationId={conversationId} goal={goal} reload={reload} />
            ))}
          </div>
        )}
      </SettingsSection>
    </div>
  );
}

/**
 * The position counts from 1 and follows the order of the array, not anything stored in the step.
 * The dot is filled only for a finished step, so that state can be told without relying on colour.
 * A step with empty text still gets a visible placeholder.
 */
function PlanStepRow({ step: { text, status }, position }: { step: PlanStep; position: number }) {
  return (
    <div className="inline">
      <StatusDot tone={STEP_DOT[status]} hollow={status !== 'done'} />
      <span className="grow break">
        {position}. {text || <i>(empty)</i>}
      </span>
      <span className="caption">{STEP_LABEL[status]}</span>
    </div>
  );
}
