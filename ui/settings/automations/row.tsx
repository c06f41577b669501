/*
 * Draws one automation as a row with an enabled switch, a summary that expands it, and buttons to
 * run, edit or delete it. The parent decides which row is expanded and opens the form; the other
 * actions go straight to the store. An expanded row adds the next time, the prompt and, through
 * `RunHistoryViewer`, the last result.
 */
import { memo } from 'react';
import { type Automation, DEFAULT_AUTOMATION_MODEL } from '#bridge';
import { Button, Checkbox, formatTimestamp, Pre } from '#ui/kit';
import { useAutomationsStore } from '#ui/state';
import { useAction } from '../controls';
import styles from './automations.module.css';
import { type AutomationDisplayState, formatWhen } from './run-state';

/**
 * Indexed by `trigger.kind`, so a new kind of trigger needs an entry here.
 */
const KIND_LABELS = { schedule: 'Schedule', one_shot: 'Reminder', event: 'Event', monitor: 'Monitor' };

/**
 * The inherited fields are the state texts the parent computes from the automation and its clock.
 */
interface RowProps extends AutomationDisplayState {
  automation: Automation;
  expanded: boolean;
  /**
   * Undefined collapses the row that is open.
   */
  onExpand(id: string | undefined): void;
  /**
   * The opener is the pressed Edit button, which the parent focuses again once the form closes.
   */
  onEdit(automation: Automation, opener: HTMLElement): void;
}

/** It gets its state as two texts, so the passing of time redraws only the rows whose words change. */
export const AutomationRow = memo(({ automation, label: state, detail, expanded, onExpand, onEdit }: RowProps) => {
  // This `label` is the automation's own name. The prop of the same name holds the state text,
  // which is why it is renamed to `state` above.
  const { id, label, enabled, trigger, model, goalId, nextRunAt, prompt } = automation;
  // Takes the actions without subscribing, so a change elsewhere in the store does not redraw this
  // row.
  const { update, remove, runNow } = useAutomationsStore.getState();
  // Deleting passes a question as third argument, to be answered before the removal runs; Run
  // passes none and starts at once.
  const action = useAction();
  // When expanded, a row without a next run repeats its state instead of a time, as in "Waiting:
  // event push". The accessible names of the buttons carry the label, because "Run" or "Del" alone
  // would be the same in every row.
  return (
    <li className={`stack ${styles.row}`} data-row>
      <div className="inline">
        <Checkbox
          aria-label={`Enabled, ${label}`}
          title={enabled ? 'Disable' : 'Enable'}
          checked={enabled}
          onChange={(on) => update(id, { enabled: on })}
        />
        <button
          type="button"
          className={`grow ${styles.summary}`}
          title={label}
          aria-expanded={expanded}
          onClick={() => onExpand(expanded ? undefined : id)}
        >
          <span className="label truncate">{label}</span>
          <span className={`caption break ${styles.state}`}>
            {KIND_LABELS[trigger.kind]} · {state} {detail} · {model || DEFAULT_AUTOMATION_MODEL}
          </span>
          {goalId && <span className="caption">Wakes goal {goalId.slice(0, 8)}…</span>}
        </button>
        <div className={`inline ${styles.actions}`} data-gap="0">
          <Button
            size="sm"
            title="Run now"
            aria-label={`Run, ${label}`}
            busy={action.isBusy('run')}
            onClick={() => action.run('run', () => runNow(id))}
          >
            Run
          </Button>
          <Button size="sm" aria-label={`Edit, ${label}`} onClick={(event) => onEdit(automation, event.currentTarget)}>
            Edit
          </Button>
          <Button
            size="sm"
            tone="error"
            aria-label={`Del, ${label}`}
            onClick={() => action.run('delete', () => remove(id), `Delete "${label}"?`)}
          >
            Del
          </Button>
        </div>
      </div>
      {expanded && (
        <>
          <p className="hint break">
            {nextRunAt ? `Next eligible: ${formatTimestamp(nextRunAt)}` : `${state}: ${detail}`}
          </p>
          <Pre>{prompt}</Pre>
          <RunHistoryViewer automation={automation} />
        </>
      )}
    </li>
  );
});

function RunHistoryViewer({ automation: { lastRunAt, lastResult } }: { automation: Automation }) {
  // Compared with null and not tested for truth, so that only a missing time reads as never run.
  if (lastRunAt === null) return <p className="hint">Has not run yet.</p>;
  return (
    <>
      <p className="hint">Last run: {formatWhen(lastRunAt)}</p>
      {lastResult && <Pre maxHeight={152}>{lastResult}</Pre>}
    </>
  );
}
