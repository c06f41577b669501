/*
 * Takes the client ID and secret of an OAuth App and hands them to the back end. The parent says
 * through `saved` whether credentials exist, and `onSaved` makes it ask again. Saved credentials
 * fold the form into one line with a Replace button. What the user types stays in local state
 * until it is sent, and closing the form empties it.
 */
import { useState } from 'react';
import { ensurePlaintextConsentIfNeeded } from '#ui/composer';
import { github } from '#ui/git';
import { Button, Link, TextField } from '#ui/kit';
import { SecretField, useAction } from '../controls';

const DEVELOPER_SETTINGS = 'https://github.com/settings/developers';
/** What the back end sends to GitHub as the redirect when its first port is free. */
const CALLBACK_ADDRESS = 'http://127.0.0.1:9876/callback';

interface OAuthClientProps {
  saved: boolean;
  /**
   * Should settle only when `saved` is up to date, because the form closes right after it.
   */
  onSaved(): Promise<void>;
}

/** The id and secret of the user's own OAuth App. Neither is ever read back. */
export function OAuthClient({ saved, onSaved }: OAuthClientProps) {
  // Undefined at first, so nothing takes the focus when the page opens. Replace sets true and
  // focuses the ID field; closing sets false and focuses Replace.
  const [editing, setEditing] = useState<boolean>();
  const [clientId, setClientId] = useState('');
  const [clientSecret, setClientSecret] = useState('');
  const action = useAction();

  // Emptying both fields keeps a typed secret from showing up again when the form is next opened.
  function closeForm() {
    setEditing(false);
    setClientId('');
    setClientSecret('');
  }

  async function save() {
    // A refused consent stops here and leaves the typed values in place.
    if (!(await ensurePlaintextConsentIfNeeded())) return;
    await action.send('save', {
      // Trimmed just as in the check that enables the button, so spaces alone can't be sent.
      request: () => github.saveOAuthClient(clientId.trim(), clientSecret.trim()),
      failure: 'Failed to save OAuth client',
      success: 'GitHub OAuth client saved',
      // The order matters on a first save: closing while `saved` is still false would show the
      // form again with empty fields.
      after: () => onSaved().then(closeForm),
    });
  }

  // Cancel appears only with saved credentials, since without them there is no folded line to
  // return to.
  return (
    <div className="stack">
      <p className="hint">
        Register an OAuth App in{' '}
        <Link onClick={() => github.openInBrowser(DEVELOPER_SETTINGS)}>GitHub's developer settings</Link> with the
        callback address <code>{CALLBACK_ADDRESS}</code>, then paste its client ID and secret below.
      </p>
      {saved && !editing ? (
        <div className="inline">
          <p className="grow">Client credentials saved.</p>
          <Button size="sm" variant="secondary" autoFocus={editing === false} onClick={() => setEditing(true)}>
            Replace
          </Button>
        </div>
      ) : (
        <>
          <TextField
            mono
            autoFocus={editing}
            aria-label="OAuth App Client ID"
            placeholder="OAuth App Client ID (Ov23lixxxxxxxxxxxxxx)"
            value={clientId}
            onChange={setClientId}
          />
          <SecretField
            name="OAuth App Client Secret"
            placeholder="OAuth App Client Secret"
            value={clientSecret}
            onChange={setClientSecret}
          />
          <div className="inline">
            <Button
              variant="secondary"
              {...action.button('save', Boolean(clientId.trim() && clientSecret.trim()))}
              onClick={save}
            >
              Save client
            </Button>
            {saved && <Button onClick={closeForm}>Cancel</Button>}
          </div>
        </>
      )}
    </div>
  );
}
