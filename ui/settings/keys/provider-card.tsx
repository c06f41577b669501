/*
 * Draws the card of one provider: its key status, the key form, a connection test and, where
 * allowed, its base URL. The key form, the test and the removal of an endpoint share one action
 * object, while the address row has its own. Changes are sent first and refresh then reloads the
 * status, since the card keeps no copy of the provider. Only the test outcome and the typed
 * address live here as local state.
 */
import { type FormEvent, useState } from 'react';
import type { ProviderKeyStatus } from '#bridge';
import { Button, TextField } from '#ui/kit';
import { request, toast } from '#ui/state';
import { ExternalLink, type Outcome, OutcomeLine, StatusCard, useAction, useTest } from '../controls';
import { removeEndpoint, saveAddress } from './endpoints';
import { KeyForm } from './key-form';
import { GROUPED_IDS } from './provider-groups';

interface ProviderProps {
  provider: ProviderKeyStatus;
  refresh(): Promise<unknown>;
}

export function ProviderCard({ provider, refresh }: ProviderProps) {
  const { id, label, docsUrl, hasKey, keyOptional, keyHint } = provider;
  const action = useAction();
  // The callback closes over the current provider, so a test uses the id and label of the latest
  // render.
  const test = useTest(action, () => testKey(provider));
  // An id outside the built-in groups is a custom endpoint, and only such a card gets the remove
  // button.
  const custom = !GROUPED_IDS.has(id);
  // A provider with an optional key counts as usable without one: the card turns green and Test is
  // enabled.
  const usable = hasKey || keyOptional;
  // Shown only while no key is stored. For example, ollama with an optional key reads "Local — no
  // key needed", a custom endpoint with an optional key "No key needed", and a provider that
  // requires one "No key".
  const withoutKey = keyOptional ? (custom ? 'No key needed' : 'Local — no key needed') : 'No key';
  const linkText = keyOptional ? 'Runtime docs →' : 'Get a key →';

  // Describes the save for KeyForm instead of doing it; the call goes out when request is run. The
  // last test outcome is cleared first, because it was about the previous key.
  function saving(key: string) {
    test.clear();
    return {
      request: () => window.api.settings.saveProviderKey(id, key),
      failure: `Failed to save ${id} key`,
      success: `${id} key saved`,
    };
  }

  // The question is handed to action.run along with the work. Refresh runs only if removeEndpoint
  // resolves; a rejection skips it.
  function remove() {
    const question = `Remove custom endpoint "${id}"? Its stored key (if any) is deleted too.`;
    return action.run('remove', () => removeEndpoint(id).then(refresh), question);
  }

  return (
    <StatusCard
      title={label}
      tone={usable ? 'success' : 'warning'}
      status={hasKey ? 'Stored' : withoutKey}
      actions={docsUrl && <ExternalLink url={docsUrl} text={linkText} about={label} />}
    >
      {!docsUrl && <p className="hint">Custom OpenAI-compatible endpoint</p>}
      {provider.baseUrlConfigurable && <AddressRow provider={provider} refresh={refresh} />}
      <KeyForm
        label={label}
        hasKey={hasKey}
        placeholder={keyOptional ? 'Optional key (rarely needed)' : keyHint}
        action={action}
        saving={saving}
        deleting={{
          confirm: `Delete the stored ${label} API key?`,
          request: () => window.api.settings.deleteProviderKey(id),
          failure: `Failed to delete ${label} key`,
          success: `${label} key deleted`,
        }}
        reload={refresh}
        test={
          <Button
            size="sm"
            variant="secondary"
            aria-label={`Test, ${label}`}
            onClick={test.run}
            {...action.button('test', usable)}
          >
            Test
          </Button>
        }
      >
        {custom && (
          <Button
            size="sm"
            className="push"
            aria-label={`Remove endpoint, ${label}`}
            onClick={remove}
            {...action.button('remove')}
          >
            Remove endpoint
          </Button>
        )}
      </KeyForm>
      <OutcomeLine outcome={test.outcome} />
    </StatusCard>
  );
}

/** Checks the stored key, never the typed one. */
async function testKey({ id, label }: ProviderKeyStatus): Promise<Outcome> {
  const answer = await request(window.api.settings.testProviderKey(id));
  // Two things must hold: the call itself got through, and the provider accepted the key.
  if (answer.success && answer.data.ok) {
    // The count is optional. Only undefined leaves it out of the text, so a count of 0 is still
    // reported.
    const { modelCount } = answer.data;
    const listed = modelCount === undefined ? '' : ` (${modelCount} models exposed by /v1/models)`;
    toast.success(`${label} key valid`);
    return { ok: true, text: `${label} authenticated${listed}.` };
  }
  // An empty reason or error also falls back to the stock text, because || is used rather than ??.
  const text = answer.success ? answer.data.reason || 'Provider rejected the key.' : answer.error || 'Unknown error.';
  // "key check failed" means the provider answered with a no; "test failed" means the call did not
  // get through.
  toast.error(`${label} ${answer.success ? 'key check' : 'test'} failed: ${text}`);
  return { ok: false, text };
}

function AddressRow({ provider, refresh }: ProviderProps) {
  // The stored address only seeds the field. A later refresh does not overwrite what is typed
  // while the row stays mounted.
  const [address, setAddress] = useState(provider.baseURL);
  const action = useAction();

  function save(event: FormEvent) {
    event.preventDefault();
    // The list is reloaded only if saveAddress gives a truthy result.
    void action.run('save', async () => (await saveAddress(provider, address)) && refresh());
  }

  return (
    <form className="inline" noValidate onSubmit={save}>
      <TextField
        className="grow"
        type="url"
        mono
        aria-label={`${provider.label} base URL`}
        value={address}
        onChange={setAddress}
      />
      <Button type="submit" variant="secondary" aria-label={`Save address, ${provider.label}`} busy={action.anyBusy}>
        Save address
      </Button>
    </form>
  );
}
