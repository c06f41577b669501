/*
 * Signs the user in to GitHub, either in the browser with an OAuth client or by switching to the
 * local `gh` token. Both ways end in the caller's `refresh`, which brings the new status into the
 * GitHub store. With a bundled client the form for an own OAuth App is folded under Advanced;
 * without one it is open and its button becomes the primary one.
 */
import { useState } from 'react';
import { ensurePlaintextConsentIfNeeded } from '#ui/composer';
import { github, useGitHubStore } from '#ui/git';
import { Button, SettingsSection } from '#ui/kit';
import { toast } from '#ui/state';
import { useAction, useLoaded } from '../controls';
import { OAuthClient } from './oauth-client';

/** The three ways in: the build's OAuth App, the user's own, and the token of the command-line tool. */
export function ConnectPanel({ refresh }: { refresh(): Promise<void> }) {
  const { data: hasBundled } = useLoaded(github.hasBundledClient);
  // Kept whole because `reload` goes to the form below: after a save it fetches the answer again,
  // and that enables the connect button.
  const client = useLoaded(github.hasOAuthClient);
  const [showAdvanced, setShowAdvanced] = useState(false);
  const action = useAction();
  // Both connect buttons run the same action under one key, so they show the waiting state
  // together.
  const connecting = action.isBusy('connect');

  async function connect() {
    // The consent comes before anything is sent. If it is refused, the sign-in ends here without a
    // message.
    if (!(await ensurePlaintextConsentIfNeeded())) return;
    await action.send('connect', {
      request: github.connect,
      failure: 'GitHub connect failed',
      after({ login }) {
        toast.success(`Connected as ${login}`);
        // Returned so that the action can wait until the new status has been loaded.
        return refresh();
      },
    });
  }

  const switchToCli = () =>
    action.send('cli', {
      // Changing the mode does not prove that there is a token, which is why success is judged by
      // the status afterwards.
      request: () => github.setMode('gh-cli'),
      failure: 'Could not switch to gh CLI mode',
      async after() {
        await refresh();
        // Read straight from the store after the refresh; a value taken during the render would
        // still show the state before the switch.
        const { status } = useGitHubStore.getState();
        if (status?.connected) toast.success(`Using gh CLI (as ${status.login ?? 'unknown'})`);
        else toast.warning('Switched to gh CLI mode, but no token came back. Run `gh auth login` first.');
      },
    });

  // One element for two places: beside the main button when a client is bundled, otherwise in the
  // section for the own OAuth App. The conditions exclude each other, so it appears once.
  const cliButton = (
    <Button variant="secondary" busy={action.isBusy('cli')} onClick={switchToCli}>
      Use local `gh` CLI
    </Button>
  );

  return (
    <>
      {hasBundled ? (
        <SettingsSection title="Connect with Oskavel">
          <div className="stack">
            <p className="hint">
              Authorize in your browser. Oskavel will ask for <code>read:user</code> and <code>repo</code> scope.
            </p>
            <div className="inline wrap">
              <Button variant="primary" busy={connecting} onClick={connect}>
                {connecting ? 'Waiting for browser…' : 'Connect GitHub'}
              </Button>
              {cliButton}
              <Button
                className="push"
                caret={showAdvanced ? 'up' : 'down'}
                aria-expanded={showAdvanced}
                onClick={() => setShowAdvanced(!showAdvanced)}
              >
                {showAdvanced ? 'Hide advanced' : 'Advanced'}
              </Button>
            </div>
          </div>
        </SettingsSection>
      ) : (
        <p className="hint">
          This build does not bundle Oskavel's OAuth App credentials. Use one of the manual paths below.
        </p>
      )}
      {(showAdvanced || !hasBundled) && (
        <SettingsSection title="Bring your own OAuth App">
          <OAuthClient saved={client.data === true} onSaved={client.reload} />
          <div className="inline wrap">
            <Button
              variant={hasBundled ? 'secondary' : 'primary'}
              title={client.data ? 'Open browser to GitHub authorize page' : 'Save OAuth client credentials first'}
              busy={connecting}
              disabled={!client.data}
              onClick={connect}
            >
              {connecting ? 'Waiting for browser…' : 'Connect with your OAuth App'}
            </Button>
            {!hasBundled && cliButton}
          </div>
        </SettingsSection>
      )}
    </>
  );
}
