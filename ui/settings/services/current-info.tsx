/*
 * Sets the providers for finance and weather lookups, and offers a test for these and for sports.
 * One load of the stored status feeds both provider cards, and each card adds two things of its
 * own: a provider chosen but not yet saved, and a typed key. Saving and deleting send these to the
 * back end and then reload, so the header shows what is really stored. Tests go by kind alone and
 * report through a toast and a line in the card.
 */
import { type FormEvent, useState } from 'react';
import {
  type CurrentInfoKind,
  type CurrentInfoProviderStatus,
  FINANCE_PROVIDERS,
  type FinanceProvider,
  WEATHER_PROVIDERS,
  type WeatherProvider,
} from '#bridge';
import { ensurePlaintextConsentIfNeeded } from '#ui/composer';
import { Button, Select } from '#ui/kit';
import { request, requestOrToast, toast } from '#ui/state';
import {
  ExternalLink,
  LoadFailure,
  type Outcome,
  OutcomeLine,
  SecretField,
  SettingsPage,
  StatusCard,
  useAction,
  useLoaded,
  useTest,
} from '../controls';

type Provider = FinanceProvider | WeatherProvider;

/** Those with a key page take a key. */
const PROVIDERS: Record<Provider, { label: string; keyPage?: { text: string; url: string } }> = {
  finnhub: { label: 'Finnhub', keyPage: { text: 'Get a Finnhub key →', url: 'https://finnhub.io/dashboard' } },
  alphavantage: {
    label: 'Alpha Vantage',
    keyPage: { text: 'Get an Alpha Vantage key →', url: 'https://www.alphavantage.co/support/#api-key' },
  },
  'open-meteo': { label: 'Open-Meteo (free, no key)' },
  openweather: {
    label: 'OpenWeatherMap',
    keyPage: { text: 'Get an OpenWeatherMap key →', url: 'https://openweathermap.org/api' },
  },
};

/**
 * The order of the providers matters: the first of each kind stands in until a stored status is
 * known.
 */
const KINDS = {
  finance: { title: 'Finance', providers: FINANCE_PROVIDERS },
  weather: { title: 'Weather', providers: WEATHER_PROVIDERS },
};

const INTRODUCTION = (
  <>
    Configure providers for the <code>finance_quote</code>, <code>weather_lookup</code>, and <code>sports_lookup</code>{' '}
    tools. Keys are stored in the main-process keychain and never reach the renderer.
  </>
);

const load = () => window.api.currentInfo.getProvider();

export function CurrentInfoSettings() {
  const loaded = useLoaded(load);
  // An answer that carries a kind holds no status. The cards then fall back to their defaults,
  // just as they do while loading.
  const status = loaded.data?.kind ? undefined : loaded.data?.status;
  return (
    <SettingsPage title="Current information" description={INTRODUCTION}>
      <LoadFailure of={loaded} />
      <div className="stack">
        <ProviderCard kind="finance" stored={status?.finance} reload={loaded.reload} />
        <ProviderCard kind="weather" stored={status?.weather} reload={loaded.reload} />
        <SportsCard />
      </div>
    </SettingsPage>
  );
}

interface ProviderCardProps {
  kind: keyof typeof KINDS;
  stored?: CurrentInfoProviderStatus['finance' | 'weather'];
  reload(): Promise<void>;
}

/** The header and "Test" follow the stored provider; the link and the key field follow the one in the list. */
function ProviderCard({ kind, stored, reload }: ProviderCardProps) {
  const { title, providers } = KINDS[kind];
  // The fallback claims no key, so a card without a status cannot offer "Delete key", and it can
  // be tested only if its default provider needs no key.
  const { provider: storedProvider, hasKey } = stored ?? { provider: providers[0], hasKey: false };
  const keyRequired = PROVIDERS[storedProvider].keyPage !== undefined;
  // Either a key is stored or the stored provider works without one. This sets the tone of the
  // card and enables "Test".
  const ready = hasKey || !keyRequired;
  // A reload must not undo a choice: the key typed for it would go to another provider.
  const [chosen, setChosen] = useState<Provider>();
  // Until the user picks a provider, the list follows the stored one through each reload.
  const provider = chosen ?? storedProvider;
  const { label, keyPage } = PROVIDERS[provider];
  const [draft, setDraft] = useState('');
  const action = useAction();
  // Only the kind is passed on, so an unsaved choice or a typed key plays no part in the test.
  const test = useTest(action, () => testLookup(kind));
  const { setProvider } = window.api.currentInfo;

  // Stores the provider in the list, with a key if one was typed. The draft is cleared only after
  // success, so a failed save leaves the typed key in place for another try.
  async function save() {
    // Blank input and providers without a key page both give undefined, which saves the provider
    // with no key given. This differs from null, which deleteKey sends to remove one: " abc "
    // becomes "abc", and "  " becomes undefined.
    const apiKey = (keyPage && draft.trim()) || undefined;
    // Consent matters only when there is a key to store. A refusal returns before anything is sent
    // or cleared.
    if (apiKey && !(await ensurePlaintextConsentIfNeeded())) return;
    // An earlier test result describes the settings that are about to be replaced, so it is
    // removed before the request.
    test.clear();
    const answer = await requestOrToast(setProvider(kind, provider, { apiKey }), `Failed to save ${kind} settings`);
    if (!answer.success) return;
    toast.success(apiKey ? `${label} key saved` : `${title} provider updated`);
    setDraft('');
    await reload();
  }

  // Deletes by sending null as the key for the provider in the list. The reload runs whether or
  // not the request succeeded, so the card ends up showing the stored state.
  async function deleteKey() {
    const answer = await requestOrToast(setProvider(kind, provider, { apiKey: null }), `Failed to delete ${kind} key`);
    if (answer.success) toast.success(`${kind} key deleted`);
    // The request has also made this provider the stored one, which cannot work without its key.
    if (provider !== storedProvider) {
      // Puts the earlier provider back without passing a key. With Finnhub stored and Alpha
      // Vantage in the list, the first request names Alpha Vantage with null and this one names
      // Finnhub. The choice and the draft are then dropped, so the card shows the stored provider
      // again.
      await requestOrToast(setProvider(kind, storedProvider), `Failed to save ${kind} settings`);
      setChosen(undefined);
      setDraft('');
    }
    await reload();
  }

  // Without preventDefault the browser would submit the form itself and reload the page. Both
  // Enter in a field and the Save button arrive here.
  function submit(event: FormEvent) {
    event.preventDefault();
    void action.run('save', save);
  }

  return (
    <StatusCard
      title={title}
      tone={ready ? 'success' : 'warning'}
      status={keyRequired ? (hasKey ? 'Key stored' : 'No key') : 'No key required'}
      actions={keyPage && <ExternalLink {...keyPage} />}
    >
      <form className="stack" onSubmit={submit}>
        <Select<Provider>
          label="Provider"
          aria-label={`Provider, ${title}`}
          options={providers.map((id) => ({ value: id, label: PROVIDERS[id].label }))}
          value={provider}
          onChange={setChosen}
        />
        {keyPage && (
          <SecretField
            name={`${label} API key`}
            placeholder={hasKey ? 'Replace key…' : 'Paste API key'}
            value={draft}
            onChange={setDraft}
          />
        )}
        <div className="inline wrap">
          <Button type="submit" size="sm" variant="secondary" aria-label={`Save, ${title}`} {...action.button('save')}>
            Save
          </Button>
          <Button
            size="sm"
            variant="secondary"
            aria-label={`Test, ${title}`}
            onClick={test.run}
            {...action.button('test', ready)}
          >
            Test
          </Button>
          {keyPage && (
            <Button
              size="sm"
              variant="danger"
              aria-label={`Delete key, ${title}`}
              onClick={() => action.run('delete', deleteKey, `Delete the stored ${kind} API key?`)}
              {...action.button('delete', hasKey)}
            >
              Delete key
            </Button>
          )}
        </div>
      </form>
      <OutcomeLine outcome={test.outcome} />
    </StatusCard>
  );
}

/**
 * There is nothing to store or load for sports, so the header is fixed and the test is the only
 * action.
 */
function SportsCard() {
  const action = useAction();
  const test = useTest(action, () => testLookup('sports'));
  return (
    <StatusCard title="Sports" tone="success" status="TheSportsDB · no key required">
      <p className="hint">Sports lookups use the free TheSportsDB v1 endpoints. No configuration required.</p>
      <div className="inline">
        <Button size="sm" variant="secondary" aria-label="Test, Sports" busy={action.anyBusy} onClick={test.run}>
          Test
        </Button>
      </div>
      <OutcomeLine outcome={test.outcome} />
    </StatusCard>
  );
}

/**
 * Runs a lookup test and reports it twice: as a toast and as the outcome returned to the card. A
 * reason of "limit" for finance gives the toast "finance test failed: limit" and the outcome text
 * "limit".
 */
async function testLookup(kind: CurrentInfoKind): Promise<Outcome> {
  const answer = await request(window.api.currentInfo.test(kind));
  // A request that fails outright is given the same shape as a test that ran and failed, so one
  // path handles both.
  const result = answer.success ? answer.data : { ok: false, reason: answer.error };
  if (result.ok) toast.success(`${kind} provider OK`);
  else toast.error(`${kind} test failed: ${result.reason || 'unknown error'}`);
  // The || also covers an empty reason, so a failed test does not leave a blank line in the card.
  return { ok: result.ok, text: result.ok ? 'OK' : result.reason || 'failed' };
}
