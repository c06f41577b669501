/*
 * Asks for a provider's API key in a dialog, has it stored and tested, and tells the caller once
 * the provider has accepted it. The provider list and the encryption state load on mount, and
 * nothing can be submitted before both have arrived. A submission runs in a fixed order: consent
 * to plaintext where it is needed, saving and testing, a switch to a usable model, then the
 * caller's completion. A rejection from any of these steps ends in one error banner and keeps the
 * typed key for another try.
 */
import { type KeyboardEvent, useEffect, useState } from 'react';
import { errorMessage } from '#bridge';
import { Banner, Button, Dialog, Link, Select, TextField, takesKey, withArticle } from '#ui/kit';
import { request, useUiStore } from '#ui/state';
import { connectProvider, type KeySetup, loadKeySetup, switchToUsableModel } from './connect';
import { ensurePlaintextConsentIfNeeded } from './plaintext-consent';

interface ApiKeyModalProps {
  /** The key is stored, and the provider has accepted it. */
  onComplete(): unknown;
  /**
   * Has no effect unless `required` is passed as false, because that prop defaults to true.
   */
  onDismiss?(): void;
  /** The provider whose key is asked for. */
  defaultProvider?: string;
  /** The model whose pick led here. */
  pickedModel?: string;
  /** A required dialog cannot be dismissed. */
  required?: boolean;
  /**
   * Without this handler the footer offers no local model button.
   */
  onUseLocal?(): void;
}

export function ApiKeyModal({
  onComplete,
  onDismiss,
  defaultProvider,
  pickedModel,
  required = true,
  onUseLocal,
}: ApiKeyModalProps) {
  const { setup, loadError, reload } = useKeySetup();
  // Stays undefined until the user picks a provider, so the preselection below can still move when
  // the provider list arrives.
  const [chosen, setChosen] = useState<string>();
  const [key, setKey] = useState('');
  const [testing, setTesting] = useState(false);
  const [error, setError] = useState('');

  const providers = setup?.providers ?? [];
  // The user's pick wins, then the caller's provider, then the first one without a key. With
  // openai stored and anthropic not, in that order, the dialog starts on anthropic. The last
  // fallback covers the time before the list has loaded and the case where every provider has a
  // key.
  const selected = chosen ?? defaultProvider ?? providers.find(({ hasKey }) => !hasKey)?.id ?? 'deepseek';
  const provider = providers.find(({ id }) => id === selected);
  // The provider is undefined while the list loads, and also when the selected id is not in it.
  // Both cases block a submission, so no key is sent for an id the back end did not list.
  const canConnect = provider !== undefined && key.trim() !== '' && !testing;
  // Everything here that leaves the dialog without a key, apart from the local model button, hangs
  // on this value. When it is undefined, the close label and the settings button are gone too.
  const dismiss = required ? undefined : onDismiss;

  async function connect(): Promise<void> {
    // The Enter key reaches this function without passing the disabled button, so the check has to
    // be repeated here. It also stops a second submission while the first is still being tested.
    if (!canConnect) return;
    setTesting(true);
    setError('');
    try {
      // Must come before the save, which may write the key as plaintext. A refusal returns without
      // an error, and the finally block makes the form usable again.
      if (!(await ensurePlaintextConsentIfNeeded())) return;
      await connectProvider(selected, key.trim());
      // Has to follow `connectProvider`, which refreshes the provider store that this call
      // consults. If the active model is usable by then, it stays active and the picked model is
      // ignored.
      await switchToUsableModel(selected, pickedModel);
      // Awaited inside the try, so the button stays busy until the caller is done and a rejection
      // shows up in the banner.
      await onComplete();
    } catch (failure) {
      setError(errorMessage(failure) || 'Connection failed. Check your network and try again.');
    } finally {
      setTesting(false);
    }
  }

  function connectOnEnter(event: KeyboardEvent): void {
    // Other keys, and an Enter that `takesKey` turns down, keep their normal effect in the field.
    if (event.key !== 'Enter' || !takesKey(event)) return;
    event.preventDefault();
    void connect();
  }

  async function openWebsite(url: string): Promise<void> {
    const answer = await request(window.api.artifact.openExternal(url));
    if (!answer.success) setError(answer.error || 'Could not open the provider website.');
  }

  function openProviderSettings(): void {
    // The dialog goes first, so that it does not stay open over the settings.
    dismiss?.();
    useUiStore.getState().openSettings('api');
  }

  // The title names a provider only when the caller asked for one and the list has confirmed it;
  // until then the welcome title stands in, even for a known id. The plaintext warning compares
  // with false on purpose, because an encryption state that is not loaded yet must not raise it.
  return (
    <Dialog
      title={
        defaultProvider && provider ? `Add ${withArticle(provider.label)} API key` : 'Welcome to the Oskavel Harness'
      }
      onClose={dismiss}
      closeLabel={dismiss && 'Close'}
      footer={
        <>
          {dismiss && (
            <Button disabled={testing} onClick={openProviderSettings}>
              Provider settings
            </Button>
          )}
          {onUseLocal && (
            <Button variant="secondary" disabled={testing} onClick={onUseLocal}>
              Set up a local model
            </Button>
          )}
          <Button variant="primary" busy={testing} disabled={!canConnect} onClick={connect}>
            {testing ? 'Validating...' : 'Connect'}
          </Button>
        </>
      }
    >
      <div className="stack" data-gap="16">
        <p>
          Bring your own key for any supported provider. Paste a real key from that provider's dashboard; we
          authenticate against the provider's published API endpoint before unlocking its models.
        </p>
        {loadError && (
          <Banner
            tone="error"
            actions={
              <Button size="sm" variant="secondary" onClick={reload}>
                Retry loading providers
              </Button>
            }
          >
            {loadError}
          </Banner>
        )}
        {setup?.encrypted === false && (
          <Banner tone="warning" role="alert">
            <strong>Plaintext storage</strong>
            <br />
            Encryption is unavailable on this system. The key will be stored as plaintext in userData/keys.json. You
            will be asked to confirm before saving.
          </Banner>
        )}
        <div className="stack">
          <Select
            label="Provider"
            value={selected}
            onChange={setChosen}
            disabled={testing || !setup}
            options={providers.map(({ id, label, hasKey }) => ({
              value: id,
              label: hasKey ? `${label} (key stored)` : label,
            }))}
          />
          <TextField
            type="password"
            aria-label="API key"
            placeholder={selected === 'deepseek' ? 'sk-...' : 'API key'}
            mono
            autoFocus
            value={key}
            onChange={setKey}
            onKeyDown={connectOnEnter}
          />
          {provider && (
            <div>
              <Link size="sm" onClick={() => openWebsite(provider.docsUrl)}>
                Get {withArticle(provider.label)} key →
              </Link>
            </div>
          )}
        </div>
        {error && <Banner tone="error">{error}</Banner>}
        <p className="hint">{storageNote(setup)}</p>
      </div>
    </Dialog>
  );
}

function useKeySetup() {
  const [setup, setSetup] = useState<KeySetup>();
  const [loadError, setLoadError] = useState('');
  // The effect depends on this flag and not on the message, so it runs again only when the state
  // changes between failed and not failed.
  const hasFailed = loadError !== '';

  // Clearing the error loads again.
  useEffect(() => {
    if (hasFailed) return;
    // Belongs to one run of the effect. An answer that arrives after the cleanup finds it false
    // and is dropped, so an unmounted dialog or an outdated load sets nothing.
    let isCurrent = true;
    loadKeySetup().then(
      (loaded) => isCurrent && setSetup(loaded),
      (failure) => isCurrent && setLoadError(errorMessage(failure)),
    );
    return () => {
      isCurrent = false;
    };
  }, [hasFailed]);

  return { setup, loadError, reload: () => setLoadError('') };
}

/**
 * Keyed by the platform name. A platform that is not listed, such as linux, falls back to the
 * words "system keyring".
 */
const SECRET_STORES: Record<string, string> = { darwin: 'Keychain', win32: 'DPAPI' };

function storageNote(setup: KeySetup | undefined): string {
  if (!setup) return 'Key storage has not been checked. Saving is disabled until the check succeeds.';
  // Both variants end in the middle of a sentence, which the return below completes. On darwin the
  // result reads "Keys are encrypted with OS-level storage (Keychain) and never leave this
  // device...".
  const storage = setup.encrypted
    ? `Keys are encrypted with OS-level storage (${SECRET_STORES[window.api.app.platform] ?? 'system keyring'}) and`
    : 'Keys are written to a 0600-mode file in your userData directory. Without OS-level encryption available, ' +
      'they are stored as plaintext. They';
  return `${storage} never leave this device except to call the provider's own API.`;
}
