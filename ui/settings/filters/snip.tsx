/*
 * Puts together the settings page of the shell-output filter. Mounting it loads the statistics,
 * recent events and filters through `loadAll`, which runs again whenever the back end reports
 * changed filters; the discover panel fetches its own data. Failed store requests end up in one
 * banner, whose Retry runs the full load again. The two switches go through `useSetting` and not
 * through this store.
 */
import { useEffect, useState } from 'react';
import { Badge, Banner, Button, classes, SettingsSection, StateLine } from '#ui/kit';
import { SettingsPage, SwitchRow, useAction, useSetting } from '../controls';
import { SnipDiscoverPanel } from './discover';
import styles from './filters.module.css';
import { RecentActivity, Summary, TopFilters } from './savings';
import { useSnipStore } from './store';

/**
 * The actions are made once with the store and no `set` in it replaces them, so they can be taken
 * here without a subscription.
 */
const { loadAll, reloadFilters, clearHistory, openFilterDir } = useSnipStore.getState();

export function SnipSettings() {
  const error = useSnipStore((store) => store.error);
  const [enabled, setEnabled] = useSetting('snipEnabled');
  const [verbose, setVerbose] = useSetting('snipVerbose');

  useEffect(() => {
    void loadAll();
    // What `onFiltersChanged` returns is handed to React as the cleanup, so it has to be a
    // function that ends the subscription. Otherwise the listener would outlive the page and add
    // up with each visit.
    return window.api.snip.onFiltersChanged(loadAll);
  }, []);

  return (
    <SettingsPage
      title="Snip"
      description="Shell-output token filter. Every successful tool call runs through a declarative YAML pipeline before reaching the model."
    >
      {error && (
        <Banner
          tone="error"
          actions={
            <Button size="sm" variant="secondary" onClick={loadAll}>
              Retry
            </Button>
          }
        >
          {error}
        </Banner>
      )}
      <SettingsSection>
        <SwitchRow
          label="Enabled"
          hint="Master switch. Off = raw shell output reaches the model."
          checked={enabled}
          onChange={setEnabled}
        />
        <SwitchRow
          label="Verbose mode"
          hint="Render per-match activity in this panel. Does NOT decorate model-facing output."
          checked={verbose}
          onChange={setVerbose}
        />
        <Summary />
      </SettingsSection>
      <TopFilters />
      <RecentActivity />
      <SnipDiscoverPanel />
      <FilterLibrary />
      <ResetHistory />
    </SettingsPage>
  );
}

/**
 * The list starts folded, but the title counts the filters all the same. Rows are keyed by path,
 * so paths must be unique in the list while names may repeat, as when a user file overrides a
 * built-in filter.
 */
function FilterLibrary() {
  const filters = useSnipStore((store) => store.filters);
  const [shown, setShown] = useState(false);
  // `reloadFilters` settles only after the `loadAll` that follows it, so the action that Reload
  // runs lasts until the new list is in the store.
  const action = useAction();
  return (
    <SettingsSection
      bare
      title={`Filter library (${filters.length})`}
      actions={
        <>
          <Button size="sm" variant="secondary" onClick={openFilterDir}>
            Open user filter dir
          </Button>
          <Button
            size="sm"
            variant="secondary"
            busy={action.anyBusy}
            onClick={() => action.run('reload', reloadFilters)}
          >
            Reload
          </Button>
          <Button size="sm" variant="secondary" aria-expanded={shown} onClick={() => setShown(!shown)}>
            {shown ? 'Hide' : 'Show'}
          </Button>
        </>
      }
    >
      {shown && filters.length === 0 && <StateLine state="loading">Loading…</StateLine>}
      {shown && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it.
        <ul className={classes('stack', styles.library)} data-gap="6" aria-label="Filters" tabIndex={0}>
          {filters.map(({ name, description, source, path, overriddenByUser }) => (
            <li key={path} className="inline">
              {source === 'user' ? <Badge tone="accent">user</Badge> : <Badge variant="outline">built-in</Badge>}
              <span className="hint truncate grow" title={description}>
                <span className={classes('mono', styles.name)}>{name}</span> — {description}
              </span>
              {overriddenByUser && <span className="caption">(overridden by user file)</span>}
            </li>
          ))}
        </ul>
      )}
    </SettingsSection>
  );
}

/**
 * Clearing takes two clicks: the first only arms the button and changes its text and colour, the
 * second clears.
 */
function ResetHistory() {
  const [armed, setArmed] = useState(false);
  const action = useAction();

  async function reset() {
    // A refused clear does not throw but lands in the store's `error`, so the button is disarmed
    // then too and the banner tells why.
    if (armed) await action.run('reset', clearHistory);
    // `armed` is still the value from the render that was clicked, even after the wait, so a
    // confirmed clear always ends at false.
    setArmed(!armed);
  }

  return (
    <Button className="push" variant={armed ? 'danger' : 'secondary'} busy={action.anyBusy} onClick={reset}>
      {armed ? 'Click again to confirm clear' : 'Reset history'}
    </Button>
  );
}
