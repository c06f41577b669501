/*
 * Shows one card for each web search provider in a loaded snapshot, and a button that tests the
 * active one. Cards write through the bridge and then reload the snapshot, so the active badge,
 * the key state and the current endpoint come from stored state and not from local guesses. One
 * action object is handed down to the cards and their forms; a provider id, 'test' or 'endpoint'
 * is the name under which an action runs and its button finds its state.
 */
import { type FormEvent, useState } from 'react';
import type { WebToolsSnapshot } from '#bridge';
import { Badge, Button, Card, StateLine, TextField } from '#ui/kit';
import { request, toast } from '#ui/state';
import {
  type Action,
  ExternalLink,
  LoadFailure,
  type Outcome,
  OutcomeLine,
  SettingsPage,
  StatusCard,
  useAction,
  useLoaded,
  useTest,
} from '../controls';
import { KeyForm } from '../keys/key-form';

/**
 * Looked up by provider id. An id without an entry gives undefined at run time, and its card then
 * goes without a link.
 */
const DOC_LINKS: Record<string, { text: string; url: string }> = {
  duckduckgo: { text: 'About DuckDuckGo →', url: 'https://duckduckgo.com' },
  brave: { text: 'Get a key →', url: 'https://api-dashboard.search.brave.com/app/keys' },
  tavily: { text: 'Get a key →', url: 'https://app.tavily.com' },
  serpapi: { text: 'Get a key →', url: 'https://serpapi.com/manage-api-key' },
  searxng: { text: 'About SearXNG →', url: 'https://docs.searxng.org/admin/installation.html' },
};

const INTRODUCTION = (
  <>
    Pick the search provider that powers <code>web_search</code>, <code>web_open</code>, <code>web_find</code>, and{' '}
    <code>image_search</code>. Brave / Tavily / SerpAPI need an API key; SearXNG only needs the URL of a SearXNG
    instance you trust. Keys are encrypted with the system keyring in the user-data directory, and only the configured
    provider ever sees them.
  </>
);

const load = () => window.api.webTools.getProvider();

export function WebToolsSettings() {
  const loaded = useLoaded(load);
  // Unset until a snapshot has arrived. The test button and the cards wait for it, while the
  // loading line and the load failure stand outside that condition.
  const { data: state, reload } = loaded;
  const action = useAction();
  const test = useTest(action, testAdapter);

  return (
    <SettingsPage title="Web tools" description={INTRODUCTION}>
      {loaded.loading && <StateLine state="loading">Loading web tools settings…</StateLine>}
      <LoadFailure of={loaded} />
      {state && (
        <div className="stack">
          <Card className="stack">
            <div className="inline wrap">
              <span className="label">Active provider</span>
              <code className="break">{state.provider}</code>
              <Button size="sm" variant="secondary" className="push" onClick={test.run} {...action.button('test')}>
                {action.isBusy('test') ? 'Testing…' : 'Test active adapter'}
              </Button>
            </div>
            <OutcomeLine outcome={test.outcome} />
          </Card>
          {state.providers.map((service) => (
            <ServiceCard
              key={service.id}
              service={service}
              endpoint={state.searxngEndpoint}
              action={action}
              reload={reload}
              onNewKey={test.clear}
            />
          ))}
        </div>
      )}
    </SettingsPage>
  );
}

/**
 * Gives the page its outcome line and raises a toast with the same verdict. A failed request and a
 * test that ran without success end in the same branch and differ only in their text.
 */
async function testAdapter(): Promise<Outcome> {
  const answer = await request(window.api.webTools.testAdapter());
  // A failed request with an empty error gets its text here, so the fallback about missing results
  // below is left for a test that ran and gave no reason.
  const result = answer.success ? answer.data : { ok: false, error: answer.error || 'Test failed.' };
  if (result.ok) {
    toast.success('Web search test passed');
    return { ok: true, text: 'Adapter responded with at least one result.' };
  }
  const text = result.error || 'Adapter returned no results.';
  toast.error(`Web search test failed: ${text}`);
  return { ok: false, text };
}

/**
 * Shared by the card and its endpoint form, because the card passes these three on unchanged.
 */
interface EndpointProps {
  /** The stored address of the SearXNG instance. */
  endpoint: string | null;
  /**
   * The page's single action object, not one per card, so names must stay distinct across cards.
   */
  action: Action;
  /**
   * Fetches the snapshot again. The badge, the key state and the current endpoint change on screen
   * only through new props from it.
   */
  reload(): Promise<void>;
}

interface ServiceCardProps extends EndpointProps {
  /**
   * Typed by index into the snapshot, so it follows the bridge's type without a second
   * declaration.
   */
  service: WebToolsSnapshot['providers'][number];
  /**
   * Tells the page that a key is being saved, on which it clears the last test result.
   */
  onNewKey(): void;
}

/**
 * The flags of the service decide what appears: a key form for `requiresKey`, an endpoint form for
 * `requiresEndpoint`, and the button to switch only while the service is not active. A service
 * that needs no key gets the accent tone, so a missing key is the one case that warns.
 */
function ServiceCard({ service, endpoint, action, reload, onNewKey }: ServiceCardProps) {
  const { id, label, requiresKey, requiresEndpoint, hasKey, active } = service;
  const link = DOC_LINKS[id];

  // Runs under the provider's id, the same name that the button below asks for, so the busy state
  // lands on this card's button.
  const activate = () =>
    action.send(id, {
      // The empty object means that only the id is sent, with neither a key nor an endpoint.
      request: () => window.api.webTools.setProvider(id, {}),
      failure: `Failed to activate ${id}`,
      success: `Active provider: ${id}`,
      after: reload,
    });

  // Clears the test result as soon as it is called, before the request runs, and so also when
  // saving fails afterwards.
  function saving(apiKey: string) {
    onNewKey();
    return {
      request: () => window.api.webTools.setProvider(id, { apiKey }),
      failure: `Failed to save ${id} key`,
      success: `${id} key saved`,
    };
  }

  return (
    <StatusCard
      title={label}
      tone={requiresKey ? (hasKey ? 'success' : 'warning') : 'accent'}
      status={requiresKey ? (hasKey ? 'Key stored' : 'No key') : 'No key required'}
      actions={active && <Badge tone="accent">Active</Badge>}
    >
      <div className="inline wrap">
        {link && <ExternalLink {...link} about={label} />}
        {!active && (
          <Button
            size="sm"
            variant="secondary"
            className="push"
            aria-label={`Use this provider, ${label}`}
            onClick={activate}
            {...action.button(id)}
          >
            Use this provider
          </Button>
        )}
      </div>
      {requiresKey && (
        <KeyForm
          label={label}
          hasKey={hasKey}
          action={action}
          saving={saving}
          deleting={{
            confirm: `Delete stored ${id} API key?`,
            // Deletion has a bridge call of its own here, so no empty key is sent through
            // `setProvider`.
            request: () => window.api.webTools.deleteKey(id),
            failure: `Failed to delete ${id} key`,
            success: `${id} key deleted`,
          }}
          reload={reload}
        />
      )}
      {requiresEndpoint && <EndpointForm endpoint={endpoint} action={action} reload={reload} />}
    </StatusCard>
  );
}

/**
 * Keeps the address being typed apart from the stored one, which is shown below the field as the
 * current endpoint.
 */
function EndpointForm({ endpoint, action, reload }: EndpointProps) {
  // Read on mount only, since `useState` ignores later initial values. A reload updates the
  // current line but leaves the typed text alone.
  const [text, setText] = useState(endpoint ?? '');

  function save(event: FormEvent) {
    // Without this the browser would submit the form itself and navigate the window.
    event.preventDefault();
    void action.send('endpoint', {
      // The id is fixed, as the address belongs to this one provider. Blanks around it are cut
      // off, and the button applies the same trim, so a field with nothing but blanks does not
      // enable it.
      request: () => window.api.webTools.setProvider('searxng', { endpoint: text.trim() }),
      failure: 'Failed to save SearXNG endpoint',
      success: 'SearXNG endpoint saved',
      after: reload,
    });
  }

  return (
    <form className="stack" onSubmit={save}>
      <div className="inline">
        <TextField
          className="grow"
          mono
          aria-label="SearXNG endpoint"
          placeholder="https://searx.example.org"
          value={text}
          onChange={setText}
        />
        <Button type="submit" variant="secondary" {...action.button('endpoint', text.trim() !== '')}>
          Save endpoint
        </Button>
      </div>
      {endpoint && <p className="hint break">Current: {endpoint}</p>}
    </form>
  );
}
