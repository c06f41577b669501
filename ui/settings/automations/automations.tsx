/*
 * Lists the stored automations and opens the form that creates or edits one. `AutomationsSettings`
 * owns the open form, and rows ask for it through `openForm`, passing the button that was pressed.
 * `AutomationList` owns the expanded row and a clock that ticks each second, from which it works
 * out every row's state text. While loops are on and something is due, it also keeps reading the
 * list again.
 */
import { useCallback, useEffect, useState } from 'react';
import type { Automation } from '#bridge';
import { Banner, Button, Card, SettingsSection, useNow } from '#ui/kit';
import { useAutomationsStore } from '#ui/state';
import { ListState, SettingsPage, useSetting } from '../controls';
import { AutomationForm } from './form';
import { AutomationRow } from './row';
import { automationDisplayState } from './run-state';

const DUE_REFRESH_MS = 2000;

interface OpenForm {
  /** Each opening starts a new draft. */
  key: number;
  /**
   * Absent when the form is to make a new automation.
   */
  stored?: Automation;
  /** Gets the focus back. */
  opener: HTMLElement;
}

export function AutomationsSettings() {
  // Selects just the number, so a refresh that leaves the count alone does not redraw the page
  // through this line.
  const count = useAutomationsStore((store) => store.automations.length);
  const [loopsEnabled, setLoopsEnabled] = useSetting('loopsEnabled');
  const [form, setForm] = useState<OpenForm>();

  // The updater form needs no dependencies, so the function keeps its identity. The memoized rows
  // receive it, and a new one at each draw would redraw them all.
  const openForm = useCallback((stored: Automation | undefined, opener: HTMLElement) => {
    // Pressing Edit on another row while a form is open raises the key, say from 1 to 2, which
    // replaces the old draft instead of showing it for the wrong automation.
    setForm((open) => ({ key: (open?.key ?? 0) + 1, stored, opener }));
  }, []);

  function closeForm() {
    // The focused element disappears with the form, so without this a keyboard user would lose
    // their place.
    form?.opener.focus();
    setForm(undefined);
  }

  return (
    <SettingsPage
      title="Automations"
      description="Local one-shot reminders, schedules, named events, and monitors. Oskavel must be running for a trigger to fire. Disabled, blocked, retrying, completed, and bound-goal states are shown explicitly below."
    >
      {!loopsEnabled && (
        <Banner
          tone="warning"
          actions={
            <Button size="sm" variant="secondary" onClick={() => setLoopsEnabled(true)}>
              Enable loops
            </Button>
          }
        >
          Scheduled runs are off. No automation fires until loops are enabled.
        </Banner>
      )}
      <SettingsSection
        bare
        title={`Automations · ${count}`}
        actions={
          <Button size="sm" variant="secondary" onClick={(event) => openForm(undefined, event.currentTarget)}>
            + New
          </Button>
        }
      >
        {form && <AutomationForm key={form.key} stored={form.stored} onClose={closeForm} />}
        <AutomationList firing={loopsEnabled} onEdit={openForm} />
      </SettingsSection>
    </SettingsPage>
  );
}

interface AutomationListProps {
  /** Whether the back end runs what is due. */
  firing: boolean;
  onEdit(automation: Automation, opener: HTMLElement): void;
}

function AutomationList({ firing, onEdit }: AutomationListProps) {
  const { automations, loaded, refresh } = useAutomationsStore();
  // A single id, so opening one row closes the other.
  const [expandedId, setExpandedId] = useState<string>();
  const now = useNow(1000);
  // A pending retry takes precedence over the next run: with a retry in 5 seconds and a next run
  // already past, nothing is due yet. With neither time the value is Infinity, which is never due.
  const anyDue = automations.some(
    ({ enabled, retryAt, nextRunAt }) => enabled && (retryAt ?? nextRunAt ?? Infinity) <= now,
  );

  // No event tells of a scheduled run, so the list is read again until nothing is due.
  useEffect(() => {
    // The effect depends on the boolean and not on `now`. With the clock as a dependency, each
    // one-second tick would restart the two-second timer before it could fire.
    if (!firing || !anyDue) return;
    const timer = setInterval(refresh, DUE_REFRESH_MS);
    return () => clearInterval(timer);
  }, [firing, anyDue, refresh]);

  const empty = automations.length === 0;
  return (
    <>
      <ListState
        load={refresh}
        loaded={loaded}
        empty={empty}
        loadingText="Loading…"
        failureText="Could not load the automations."
      >
        No automations yet. Click + New to schedule a task.
      </ListState>
      {!empty && (
        <Card density="flush">
          <ul className="stack" data-gap="0" aria-label="Automations">
            {automations.map((automation) => (
              <AutomationRow
                key={automation.id}
                automation={automation}
                expanded={automation.id === expandedId}
                onExpand={setExpandedId}
                onEdit={onEdit}
                {...automationDisplayState(automation, now)}
              />
            ))}
          </ul>
        </Card>
      )}
    </>
  );
}
