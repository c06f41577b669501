/*
 * Shows the GitHub account and below it either the way to the pull requests with a count of
 * repositories, or the panel to connect. Both depend on the status in the GitHub store, which
 * `refresh` brings up to date on mount, from the account card and after a sign-in. The pull
 * requests replace the whole page through local state, without navigation.
 */
import { UserRound } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { GitHubMode } from '#bridge';
import { github, PullRequestsPanel, useGitHubStore } from '#ui/git';
import { Badge, Button, Card, Icon, SettingsSection, StatusDot } from '#ui/kit';
import { ExternalLink, SettingsPage, useAction } from '../controls';
import { ConnectPanel } from './connect';
import styles from './github.module.css';

const SETUP_GUIDE = 'https://docs.github.com/en/apps/oauth-apps/building-oauth-apps/creating-an-oauth-app';

/**
 * Partial on purpose of use: a mode without an entry is shown by its raw name, and 'none' gets no
 * badge at all.
 */
const MODE_LABELS: Partial<Record<GitHubMode, string>> = {
  oauth: 'OAuth token',
  github_app: 'GitHub App',
  'gh-cli': 'Local gh CLI',
};

const INTRODUCTION = (
  <>
    Connect a GitHub account so Oskavel can list repos, clone, push branches with token-authenticated git, and open pull
    requests. Tokens are stored encrypted in the local keychain — they never reach the renderer or appear in process
    args. Default scopes: <code>read:user repo</code>.
  </>
);

/**
 * Taken once outside React, so `refresh` can be a plain function that effects and buttons share.
 */
const { refreshStatus, refreshRepos } = useGitHubStore.getState();

/** The repositories come second: they are asked for only when the status says connected. */
async function refresh(): Promise<void> {
  await refreshStatus();
  await refreshRepos();
}

export function GitHubSettings() {
  // Selects the flag alone, so the page does not redraw for other store changes. It is undefined
  // before the first status, which counts as not connected.
  const connected = useGitHubStore((store) => store.status?.connected);
  // Has three states: undefined until the pull requests are first opened, true while they show,
  // false after coming back. Only false gives the button below the focus.
  const [browsing, setBrowsing] = useState<boolean>();
  useEffect(() => void refresh(), []);

  // This return has to stay below the hooks, since React needs the same hooks on each render. The
  // component itself stays mounted meanwhile, so coming back does not run the effect again.
  if (browsing) {
    return (
      <div className={styles.browser}>
        <Button autoFocus size="sm" onClick={() => setBrowsing(false)}>
          ← GitHub settings
        </Button>
        <PullRequestsPanel />
      </div>
    );
  }
  return (
    <SettingsPage
      title="GitHub"
      description={INTRODUCTION}
      actions={<ExternalLink url={SETUP_GUIDE} text="Setup guide →" />}
    >
      <AccountCard />
      {connected ? (
        <>
          <div>
            {/* It gets the focus back from the browser, but takes none when the page opens. */}
            <Button variant="secondary" autoFocus={browsing === false} onClick={() => setBrowsing(true)}>
              Browse pull requests
            </Button>
          </div>
          <RepoCounter />
        </>
      ) : (
        <ConnectPanel refresh={refresh} />
      )}
    </SettingsPage>
  );
}

function AccountCard() {
  const action = useAction();
  const { status, loadingStatus } = useGitHubStore();
  // Without a status the empty object leaves the fields undefined, and the defaults keep the badge
  // and the scopes hidden.
  const { connected, mode = 'none', login, avatarUrl, scopes = [], reason } = status ?? {};
  // Also compared with `reason` below, so that a reason of 'Not connected' is not printed twice.
  const account = connected ? `@${login}` : 'Not connected';

  // Only the status is loaded again, as there is no account left to list repositories for. Once it
  // says disconnected, the page shows the connect panel instead.
  const disconnect = () =>
    action.send('disconnect', {
      confirm: 'Disconnect GitHub? Local Git operations will continue to work.',
      request: github.disconnect,
      failure: 'Disconnect failed',
      success: 'GitHub disconnected',
      after: refreshStatus,
    });

  // The dot has three tones: success when connected, warning when a reason explains why not, and
  // muted when there is neither.
  return (
    <Card role="group" aria-label="Account" className="inline wrap" data-gap="12">
      <div className={styles.avatar}>{avatarUrl ? <img src={avatarUrl} alt="" /> : <Icon icon={UserRound} />}</div>
      <div className={styles.account}>
        <div className="inline wrap">
          <span className="inline">
            <StatusDot tone={connected ? 'success' : reason ? 'warning' : 'muted'} />
            <span className="label truncate" title={account}>
              {account}
            </span>
          </span>
          {mode !== 'none' && <Badge>{MODE_LABELS[mode] ?? mode}</Badge>}
        </div>
        {scopes.length > 0 && <p className="caption break">scopes: {scopes.join(', ')}</p>}
        {!connected && reason && reason !== account && (
          <p className="hint toned break" data-tone="warning">
            {reason}
          </p>
        )}
      </div>
      <div className="inline">
        <Button size="sm" variant="secondary" busy={loadingStatus} onClick={refresh}>
          {loadingStatus ? 'Refreshing…' : 'Refresh'}
        </Button>
        {connected && (
          <Button size="sm" variant="danger" busy={action.anyBusy} onClick={disconnect}>
            Disconnect
          </Button>
        )}
      </div>
    </Card>
  );
}

/**
 * One line serves three states, and the order decides: loading hides an old error, and an error
 * hides the count. `reposError` must be null or undefined for the count to appear.
 */
function RepoCounter() {
  const { repos, loadingRepos, reposError } = useGitHubStore();
  return (
    <SettingsSection
      title="Accessible repositories"
      actions={
        <Button size="sm" variant="secondary" busy={loadingRepos} onClick={refreshRepos}>
          Refresh repo list
        </Button>
      }
    >
      <p className="break">
        {loadingRepos ? 'Loading…' : (reposError ?? `${repos.length} repos visible to this token`)}
      </p>
    </SettingsSection>
  );
}
