/*
 * Shows recorded events, either the newest ones overall or those that share one id or path. The
 * chosen scope lives in `ActivityTimeline` and is also the key of `ScopeEvents`, so changing the
 * scope drops the typed text, the id and the loaded rows together. Inside `ScopeEvents`, typing
 * changes only `typed`; `show` copies it to `id`, which gives `useLoaded` a new loader built on
 * `loadEvents`.
 */
import { type KeyboardEvent, useCallback, useState } from 'react';
import type { EventRecord, IpcResult } from '#bridge';
import { Button, Segmented, StateLine, TextField, takesKey } from '#ui/kit';
import { SettingsPage, useAction, useLoaded } from '../controls';
import { EventRow } from './event-row';

/**
 * The hint of the `recent` scope names this number in its text, so the two must change together.
 */
const RECENT_LIMIT = 100;
const TIMELINE_LIMIT = 500;

/** Each value but the first is the field of an event that the scope looks at. */
const SCOPES = [
  { value: 'recent', label: 'Recent activity', hint: 'Newest 100 events from every category.' },
  {
    value: 'conversationId',
    label: 'By conversation',
    hint: 'Enter a conversation id — everything that happened on that thread.',
  },
  { value: 'projectId', label: 'By project', hint: 'Enter a project id — created, archived, pinned, deleted.' },
  {
    value: 'workspacePath',
    label: 'By workspace',
    hint: 'Enter an absolute workspace path — workspace + worktree changes.',
  },
  {
    value: 'correlationId',
    label: 'By chat-run ID',
    hint: 'Enter a chat-run correlation id — model + tool + agent + approval events from one turn.',
  },
] as const;

/**
 * Derived from the `as const` table, so a new entry there widens the scope values by itself.
 */
type Scope = (typeof SCOPES)[number];

export function ActivityTimeline() {
  const [chosen, setChosen] = useState<Scope['value']>('recent');
  const scope = SCOPES.find(({ value }) => value === chosen) ?? SCOPES[0];
  return (
    <SettingsPage
      title="Activity Timeline"
      description="Read-only view of the local event spine. The renderer cannot write here — every row was produced by a main-process service."
    >
      <div className="stack" data-gap="12">
        <Segmented<Scope['value']>
          tight
          className="wrap"
          label="Scope"
          options={SCOPES}
          value={chosen}
          onChange={setChosen}
        />
        <ScopeEvents key={chosen} scope={scope} />
      </div>
    </SettingsPage>
  );
}

function ScopeEvents({ scope }: { scope: Scope }) {
  const [typed, setTyped] = useState('');
  const [id, setId] = useState('');
  // The loader keeps its identity until the scope or the id changes. The scope objects come from
  // the module-level table, so a redraw of the parent does not make a new one.
  const { data, error, loading, reload } = useLoaded(useCallback(() => loadEvents(scope, id), [scope, id]));
  const action = useAction();
  const busy = loading || action.anyBusy;

  function show() {
    // Setting the same id again would change no state and so load nothing; that case needs an
    // explicit reload. In the `recent` scope both texts stay empty, so Refresh takes this way
    // every time.
    if (typed.trim() === id) void action.run('reload', reload);
    else setId(typed.trim());
  }

  function showOnEnter(event: KeyboardEvent) {
    if (event.key === 'Enter' && takesKey(event)) show();
  }

  // An empty array shows the "No events" line, which is also what an id scope shows before an id
  // is entered. While `data` is still undefined the list is drawn without rows.
  return (
    <>
      {scope.value === 'recent' ? (
        <div className="inline">
          <p className="hint grow">{scope.hint}</p>
          <Button variant="secondary" size="sm" busy={busy} onClick={show}>
            {busy ? 'Loading…' : 'Refresh'}
          </Button>
        </div>
      ) : (
        <>
          <p className="hint">{scope.hint}</p>
          <div className="inline">
            <TextField
              mono
              className="grow"
              aria-label={scope.label}
              placeholder={scope.value === 'workspacePath' ? '/absolute/path' : 'paste an id…'}
              value={typed}
              onChange={setTyped}
              onKeyDown={showOnEnter}
            />
            <Button variant="secondary" busy={busy} disabled={!typed.trim()} onClick={show}>
              {busy ? 'Loading…' : 'Show'}
            </Button>
          </div>
        </>
      )}
      {error !== undefined ? (
        <StateLine state="error">{error}</StateLine>
      ) : data?.length === 0 ? (
        <StateLine>No events yet for this scope.</StateLine>
      ) : (
        <ul className="stack" data-gap="0" aria-label="Events">
          {data?.map((event) => (
            <EventRow key={event.id} event={event} />
          ))}
        </ul>
      )}
    </>
  );
}

/** A timeline reads oldest first, but of a long one it is the end that matters. */
async function loadEvents({ value: field }: Scope, id: string): Promise<IpcResult<EventRecord[]>> {
  // These stay newest first, unlike the other scopes.
  if (field === 'recent') return window.api.events.list({ limit: RECENT_LIMIT, order: 'desc' });
  // Without an id there is nothing to filter by, so the back end is not asked.
  if (!id) return { success: true, data: [] };
  // Descending order makes the limit cut off the old end: of 800 matching events the newest 500
  // arrive. They are then turned round to read oldest first. A failed answer passes through
  // unchanged.
  const answer = await window.api.events.list({ [field]: id, limit: TIMELINE_LIMIT, order: 'desc' });
  return answer.success ? { ...answer, data: answer.data.reverse() } : answer;
}
