import { useState } from 'react';
import { create } from 'zustand';
import { ensurePlaintextConsentIfNeeded } from '#ui/composer';
import { Button, classes, TextField } from '#ui/kit';
import { requestOrToast, toast } from '#ui/state';
import styles from './connectors.module.css';

/** A sign-in may take two minutes, and goes on when the view is closed. */
const useSignIn = create(() => ({ connecting: false }));

export function GoogleOAuthPanel({ onComplete }: { onComplete(): Promise<void> }) {
  const [clientId, setClientId] = useState('');
  const [clientSecret, setClientSecret] = useState('');
  const [saving, setSaving] = useState(false);
  const [status, setStatus] = useState<string>();
  const { connecting } = useSignIn();

  async function save() {
    if (!(await ensurePlaintextConsentIfNeeded())) return;
    setSaving(true);
    const sent = window.api.settings.saveGoogleCredentials(clientId.trim(), clientSecret.trim());
    if ((await requestOrToast(sent, 'Failed to save credentials')).success) {
      toast.success('Google credentials saved');
      setStatus('Credentials saved. Click Connect to authorize.');
    }
    setSaving(false);
  }

  async function connect() {
    if (!(await ensurePlaintextConsentIfNeeded())) {
      return toast.error('Google connect cancelled — plaintext storage not authorised.');
    }
    // The second click of a double click may have come while the consent was looked up.
    if (useSignIn.getState().connecting) return;
    useSignIn.setState({ connecting: true });
    setStatus(undefined);
    const answer = await requestOrToast(window.api.mcp.setupGoogleOAuth(), 'Google OAuth failed');
    setStatus(answer.success ? 'Connected.' : `Error: ${answer.error}`);
    if (answer.success) {
      toast.success('Google account connected');
      await onComplete();
    }
    useSignIn.setState({ connecting: false });
  }

  const failed = status?.startsWith('Error');
  return (
    <section aria-label="Google OAuth" className={classes('stack', styles.google)}>
      <div className={classes('inline wrap', styles.line)}>
        <h3 className="label">Google OAuth</h3>
        <span className="caption">Required for Gmail / Drive connectors.</span>
      </div>
      <TextField
        type="password"
        mono
        aria-label="Google client id"
        placeholder="client_id"
        value={clientId}
        onChange={setClientId}
      />
      <TextField
        type="password"
        mono
        aria-label="Google client secret"
        placeholder="client_secret"
        value={clientSecret}
        onChange={setClientSecret}
      />
      <div className="inline wrap">
        <Button variant="secondary" busy={saving} disabled={!clientId.trim() || !clientSecret.trim()} onClick={save}>
          Save credentials
        </Button>
        <Button variant="secondary" busy={connecting} onClick={connect}>
          {connecting ? 'Waiting…' : 'Connect Google'}
        </Button>
      </div>
      {status && (
        <p role="status" className={classes('hint break', failed && 'toned')} data-tone={failed ? 'error' : undefined}>
          {status}
        </p>
      )}
    </section>
  );
}
